import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';

export interface VectorHit {
  noteId: number;
  /** Cosine similarity. */
  score: number;
}

/** Finds notes by meaning. What fails is logged there; nothing is thrown. */
export interface NoteVectors {
  /** False while its server or its model is missing. Nobody uses the index then. */
  isReady(): boolean;
  upsertNote(noteId: number, text: string, place: Pick<NoteItem, 'space_id' | 'folder_id'>): Promise<void>;
  deleteNote(noteId: number): Promise<void>;
  /** Best first. What the index knows of a note's place may be old. */
  search(query: string, limit: number, place?: Pick<NoteItem, 'space_id'>): Promise<VectorHit[]>;
  reindexAll(notes: readonly NoteItem[]): Promise<{ failed: number }>;
}

const EMBEDDED_LENGTH = 1500;

/** The part of a note that tells what it is about. */
export const noteEmbedText = (note: Pick<NoteItem, 'title' | 'content' | 'enhanced_content'>): string =>
  `${note.title}\n${note.enhanced_content || note.content}`.slice(0, EMBEDDED_LENGTH);
