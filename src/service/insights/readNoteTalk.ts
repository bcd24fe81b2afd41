import { mapInTurns } from '../core/inTurns.ts';
import type { Store } from '../storage/store.ts';
import { analyzeNote, type NoteTalk } from './analyzeNote.ts';

/** Of the rules in `analyzeNote`. A higher one has every transcript read again. */
const VERSION = 3;
/** Each operation that writes waits for the disk. */
const NOTES_AN_OPERATION = 5;

function talkOf(store: Store, noteId: number): NoteTalk {
  const kept = store
    .sql<{ talk: string; lower: Buffer }>(
      'SELECT talk, lower FROM note_talk WHERE note_id = ? AND version = ?',
    )
    .get(noteId, VERSION);
  if (kept) return { ...JSON.parse(kept.talk), lower: kept.lower };
  const transcript = store
    .sql<string | null>('SELECT transcript FROM notes WHERE id = ?')
    .pluck()
    .get(noteId);
  const { lower, ...talk } = analyzeNote(transcript ?? null);
  store
    .sql('INSERT OR REPLACE INTO note_talk SELECT id, ?, ?, ? FROM notes WHERE id = ?')
    .run(VERSION, JSON.stringify(talk), lower, noteId);
  return { ...talk, lower };
}

/** A year of transcripts takes seconds to read, so each is read once. A trigger drops what a new one makes untrue. */
export async function readNoteTalk<Note extends { id: number }>(
  store: Store,
  notes: readonly Note[],
): Promise<Array<Note & NoteTalk>> {
  const batches = Array.from({ length: Math.ceil(notes.length / NOTES_AN_OPERATION) }, (_, batch) =>
    notes.slice(batch * NOTES_AN_OPERATION, (batch + 1) * NOTES_AN_OPERATION),
  );
  const read = await mapInTurns(batches, (batch) =>
    store.operation('Error reading transcripts for Insights', () =>
      batch.map((note) => ({ ...note, ...talkOf(store, note.id) })),
    ),
  );
  return read.flat();
}
