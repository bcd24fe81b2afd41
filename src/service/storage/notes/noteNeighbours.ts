import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { NoteFiles } from './noteFiles.ts';

/** What other areas say about notes, or do when one changes. */
export interface NoteNeighbours {
  files: NoteFiles;
  /** They know by themselves which notes changed. */
  indexes: { expectChanges(): void };
  labels: { noteChanged(noteId: number): void };
  meetings: {
    /** Set while a post-meeting pass is about to rewrite the note's transcript. */
    isTranscriptLocked(noteId: number): boolean;
    isNoteRecording(noteId: number): boolean;
    /** Speakers may get their names from the invitees, and a running recording may expect more of them. */
    participantsChanged(note: NoteItem): void;
  };
  /** A shared folder goes for the whole team, so not everybody may delete it. */
  canDeleteFolder(folderId: number): boolean;
}
