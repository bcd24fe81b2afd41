import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';

/** Finds notes by meaning. What fails is logged there; nothing is thrown. */
export interface VectorIndex {
  /** False until its server runs. Nobody uses the index before. */
  isReady(): boolean;
  upsertNote(noteId: number, text: string, place: Pick<NoteItem, 'space_id' | 'folder_id'>): Promise<void>;
  deleteNote(noteId: number): Promise<void>;
}

const nothing = async () => undefined;
export const noVectorIndex: VectorIndex = {
  isReady: () => false,
  upsertNote: nothing,
  deleteNote: nothing,
};

const EMBEDDED_LENGTH = 1500;

/** The part of a note that tells what it is about. */
export const noteEmbedText = (note: Pick<NoteItem, 'title' | 'content' | 'enhanced_content'>): string =>
  `${note.title}\n${note.enhanced_content || note.content}`.slice(0, EMBEDDED_LENGTH);
