import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DatabaseManager } from '../databaseManager.ts';
import { idleVectors } from '../testing/idleNeighbours.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import type { NoteVectors } from './noteVectors.ts';
import { VectorUpkeep } from './vectorUpkeep.ts';

const bed = storageTestBed();
const REST_MS = 30_000;
let upkeep: VectorUpkeep;
let index: Map<number, string>;
let readings: number;
let vectors: NoteVectors;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  index = new Map();
  readings = 0;
  vectors = {
    ...idleVectors,
    isReady: () => true,
    async reindexAll(notes) {
      for (const { id, content } of notes) index.set(id, content);
      readings += notes.length;
      return { failed: 0 };
    },
    async deleteNote(id) {
      index.delete(id);
      return true;
    },
  };
  start();
});
afterEach(() => {
  upkeep.stop();
  vi.useRealTimers();
});

/** As at a start of the application. */
function start(): void {
  upkeep?.stop();
  upkeep = new VectorUpkeep({ database: bed.database, vectors, logger: bed.logger, restMs: REST_MS });
  upkeep.expectChanges();
}
const add = (text: string) => bed.database.notes.saveNote('', text).note.id;
/** The database has a clock of its own. */
async function rest(): Promise<void> {
  bed.database.db?.exec(`UPDATE unread_notes SET changed_at = changed_at - ${REST_MS / 1000}`);
  await vi.advanceTimersByTimeAsync(REST_MS);
}

test('who writes on is read once, when he rests', async () => {
  const id = add('a');
  for (let letter = 0; letter < 10; letter++) {
    bed.database.notes.updateNote(id, { content: `Typed ${letter}` }, { origin: 'typing' });
    await vi.advanceTimersByTimeAsync(REST_MS / 5);
  }
  expect(readings).toBe(0);
  await rest();
  expect([index, readings]).toEqual([new Map([[id, 'Typed 9']]), 1]);
  bed.database.notes.updateNote(id, { transcript: '[{"text":"a"}]' });
  expect(bed.database.unreadNotes.isEmpty()).toBe(true);
});

test('a search has the newest words read before it', async () => {
  const id = add('a');
  await upkeep.catchUp();
  expect(index).toEqual(new Map([[id, 'a']]));
});

test('what a quit or a failure left unread is read after the next start, and deleted notes are forgotten', async () => {
  const [kept, deleted, purged] = [add('kept'), add('deleted'), add('purged')];
  await rest();
  expect([...index.values()]).toEqual(['purged', 'deleted', 'kept']);
  const { reindexAll } = vectors;
  vectors.reindexAll = async (notes) => ({ failed: notes.length });
  bed.database.notes.updateNote(kept, { content: 'changed' });
  bed.database.deletedNotes.purgeDeletedNotes(bed.database.deletedNotes.deleteNotes([purged]));
  bed.database.deletedNotes.deleteNotes([deleted]);
  upkeep.expectChanges();
  await rest();
  expect(index.get(kept)).toBe('kept');
  vectors.reindexAll = reindexAll;
  start();
  await rest();
  expect(index).toEqual(new Map([[kept, 'changed']]));
});

test('a file of an earlier version has the notes read anew of which only the summary was', () => {
  const both = add('typed');
  add('alone');
  bed.database.notes.updateNote(both, { enhanced_content: 'Summary' });
  bed.database.db?.exec('DELETE FROM unread_notes; DROP TABLE traces_of_deleted');
  for (const unread of [[{ note_id: both }], []]) {
    bed.database.close();
    bed.database = new DatabaseManager(bed);
    expect(bed.database.unreadNotes.rested(0, 9)).toMatchObject(unread);
    bed.database.db?.exec('DELETE FROM unread_notes');
  }
});
