import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DatabaseManager } from '../databaseManager.ts';
import { idleVectors } from '../testing/idleNeighbours.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import type { NoteVectors } from './noteVectors.ts';
import { VectorUpkeep } from './vectorUpkeep.ts';

const bed = storageTestBed();
const REST_MS = 300;
let upkeep: VectorUpkeep;
let index: Map<number, string>;
let readings: number;
let vectors: NoteVectors;

beforeEach(() => {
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
afterEach(() => upkeep.stop());

/** As at a start of the application. */
function start(): void {
  upkeep?.stop();
  upkeep = new VectorUpkeep({ database: bed.database, vectors, logger: bed.logger, restMs: REST_MS });
  upkeep.expectChanges();
}
const add = (text: string) => bed.database.notes.saveNote('', text).note.id;
const indexed = (...notes: Array<[number, string]>) =>
  vi.waitFor(() => expect(index).toEqual(new Map(notes)), { timeout: 5000 });

test('who writes on is read once, when he rests', async () => {
  const id = add('a');
  for (let letter = 0; letter < 10; letter++) {
    bed.database.notes.updateNote(id, { content: `Typed ${letter}` }, { origin: 'typing' });
    await new Promise((resolve) => setTimeout(resolve, REST_MS / 5));
  }
  await indexed([id, 'Typed 9']);
  expect(readings).toBe(1);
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
  await indexed([purged, 'purged'], [deleted, 'deleted'], [kept, 'kept']);
  const { reindexAll } = vectors;
  vectors.reindexAll = async (notes) => ({ failed: notes.length });
  bed.database.notes.updateNote(kept, { content: 'changed' });
  bed.database.deletedNotes.purgeDeletedNotes(bed.database.deletedNotes.deleteNotes([purged]));
  bed.database.deletedNotes.deleteNotes([deleted]);
  upkeep.expectChanges();
  await new Promise((resolve) => setTimeout(resolve, REST_MS * 3));
  expect(index.get(kept)).toBe('kept');
  vectors.reindexAll = reindexAll;
  start();
  await indexed([kept, 'changed']);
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
