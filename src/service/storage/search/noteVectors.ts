import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';

export interface VectorHit {
  noteId: number;
  /** Cosine similarity. */
  score: number;
}

/** Finds notes by meaning. What fails is logged there; nothing is thrown. */
export interface NoteVectors {
  /** False until its server runs. Nobody uses the index before. */
  isReady(): boolean;
  /** Best first. What the index knows of a note's place may be old. */
  search(query: string, limit: number, place?: Pick<NoteItem, 'space_id'>): Promise<VectorHit[]>;
  reindexAll(notes: readonly NoteItem[]): Promise<{ failed: number }>;
}

export const noNoteVectors: NoteVectors = {
  isReady: () => false,
  search: async () => [],
  reindexAll: async (notes) => ({ failed: notes.length }),
};
