import { turnTaker } from '../core/inTurns.ts';
import type { Store } from '../storage/store.ts';
import { analyzeNote, type NoteTalk } from './analyzeNote.ts';

/** Of the rules in `analyzeNote`. A higher one has every transcript read again. */
const VERSION = 3;
/** Each operation that writes waits for the disk. */
const NOTES_AN_OPERATION = 5;

interface ReadTranscript {
  noteId: number;
  transcript: string | null;
  talk: NoteTalk;
}

function keptTalk(store: Store, noteId: number): NoteTalk | null {
  const kept = store
    .sql<{ talk: string; lower: Buffer }>(
      'SELECT talk, lower FROM note_talk WHERE note_id = ? AND version = ?',
    )
    .get(noteId, VERSION);
  return kept ? { ...JSON.parse(kept.talk), lower: kept.lower } : null;
}

/** Not of a transcript that has changed meanwhile. */
const keep = (store: Store, read: readonly ReadTranscript[]): void =>
  store.operation('Error keeping what Insights has read', () => {
    for (const { noteId, transcript, talk } of read) {
      const { lower, ...rest } = talk;
      store
        .sql(
          'INSERT OR REPLACE INTO note_talk (note_id, version, talk, lower) SELECT id, ?, ?, ? FROM notes WHERE id = ? AND transcript IS ?',
        )
        .run(VERSION, JSON.stringify(rest), lower, noteId, transcript);
    }
  });

/** A year of transcripts takes seconds to read, so each is read once. A trigger drops what a new one makes untrue. */
export async function readNoteTalk<Note extends { id: number }>(
  store: Store,
  notes: readonly Note[],
): Promise<Array<Note & NoteTalk>> {
  const endStep = turnTaker();
  const read: ReadTranscript[] = [];
  async function talkOf(noteId: number): Promise<NoteTalk> {
    const kept = keptTalk(store, noteId);
    if (kept) return kept;
    const stored = store.sql<string | null>('SELECT transcript FROM notes WHERE id = ?').pluck().get(noteId);
    const transcript = stored ?? null;
    const talk = await analyzeNote(transcript, endStep);
    read.push({ noteId, transcript, talk });
    if (read.length === NOTES_AN_OPERATION) keep(store, read.splice(0));
    return talk;
  }
  const talks: Array<Note & NoteTalk> = [];
  for (const note of notes) {
    talks.push({ ...note, ...(await talkOf(note.id)) });
    await endStep();
  }
  keep(store, read);
  return talks;
}
