import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';

/** Keeps every live note as a file too. Each call does its work at once; what fails is logged there, nothing is thrown. */
export interface NoteFiles {
  /** False until a window turns the files on. Nobody calls the rest before. */
  readonly enabled: boolean;
  writeNote(note: NoteItem, folderName: string): void;
  writeTranscript(note: NoteItem, folderName: string, speakerNames: ReadonlyMap<string, string>): void;
  deleteNotes(noteIds: readonly number[]): void;
  ensureFolder(name: string): void;
  renameFolder(oldName: string, newName: string): void;
  /** Leaves a directory that still holds something: it may be the user's own. */
  deleteFolder(name: string): void;
}

const nothing = () => undefined;
export const noNoteFiles: NoteFiles = {
  enabled: false,
  writeNote: nothing,
  writeTranscript: nothing,
  deleteNotes: nothing,
  ensureFolder: nothing,
  renameFolder: nothing,
  deleteFolder: nothing,
};
