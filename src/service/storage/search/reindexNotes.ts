import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Notes } from '../notes/notes.ts';
import type { NoteVectors } from './noteVectors.ts';

export interface ReindexNeeds {
  database: { notes: Notes };
  vectors: NoteVectors;
  noteIds: readonly number[];
  /** All down to the note that was `reached` are in the index. */
  tell(progress: { done: number; total: number; reached: number | null }): void;
}

const BATCH = 50;

/** Takes minutes with years of notes, so each is read when its turn comes: a text changed meanwhile is the new one. */
export async function reindexNotes({
  database,
  vectors,
  noteIds,
  tell,
}: ReindexNeeds): Promise<IpcResult & { indexed?: number }> {
  if (!vectors.isReady()) return { success: false, error: 'Vector index not ready' };
  const newestFirst = noteIds.toSorted((a, b) => b - a);
  const total = newestFirst.length;
  let failures = 0;
  let reached: number | null = null;
  for (let start = 0; start < total; start += BATCH) {
    const batch = newestFirst.slice(start, start + BATCH);
    const notes = batch.flatMap((id) => database.notes.getNote(id) ?? []);
    const { failed } = await vectors.reindexAll(notes.filter((note) => note.deleted_at === null));
    failures += failed;
    if (failures === 0) reached = batch.at(-1) ?? reached;
    tell({ done: start + batch.length, total, reached });
  }
  return { success: failures === 0, indexed: total - failures };
}
