import { beforeEach, expect, test } from 'vitest';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { idleVectors } from '../testing/idleNeighbours.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import type { NoteVectors, VectorHit } from './noteVectors.ts';
import { fuseRankings } from './scopedNoteSearch.ts';
import { registerSearchChannels } from './searchChannels.ts';

const bed = storageTestBed();
let fake: ReturnType<typeof fakeHub>;
let vectors: NoteVectors;
let asked: unknown[][];
let nearest: VectorHit[];
let batches: number;

beforeEach(() => {
  fake = fakeHub();
  asked = [];
  nearest = [];
  batches = 0;
  vectors = {
    ...idleVectors,
    isReady: () => true,
    async search(...question) {
      asked.push(question);
      return nearest;
    },
    reindexAll: async (notes) => ({ failed: ++batches === 2 ? notes.length : 0 }),
  };
  const meanings = { catchUp: async () => undefined };
  registerSearchChannels(fake.hub, { ...bed, vectors, meanings });
});

const add = (title: string, folderId: number | null = null) =>
  bed.database.notes.saveNote(title, '', 'personal', null, null, folderId).note.id;
const findByMeaning = async (...question: unknown[]) => {
  const notes = (await fake.call('semanticSearchNotes', ...question)) as NoteItem[];
  return notes.map(({ id }) => id);
};

test('a note that both searches find comes before the best of one', () => {
  const rows = [{ id: 1 }, { id: 2 }];
  expect(fuseRankings(rows, [{ noteId: 2 }, { noteId: 3 }], 5)).toEqual([2, 1, 3]);
  expect(fuseRankings([{ id: 1 }], [{ noteId: 3 }], 1)).toEqual([1]);
});

test('what the index finds counts only when it is close enough and lies where the user looks', async () => {
  const { id: folderId, space_id } = bed.database.containers.createFolder('Work').folder ?? {};
  const words = add('trip', folderId);
  const meaning = add('journey', folderId);
  const weak = add('lunch', folderId);
  const moved = add('voyage');
  const deleted = add('tour', folderId);
  bed.database.deletedNotes.deleteNotes([deleted]);
  nearest = [deleted, 999, moved, meaning, weak].map((noteId) => ({
    noteId,
    score: noteId === weak ? 0.3 : 0.31,
    start: 0,
  }));

  expect(await findByMeaning('trip', 3, space_id, folderId)).toEqual([words, meaning]);
  expect(await findByMeaning('trip')).toEqual([words, moved, meaning]);
  expect(await findByMeaning('🎉')).toEqual([]);
  expect(asked).toEqual([
    ['trip', 12, { space_id }],
    ['trip', 10, undefined],
  ]);
});

test('notes that only seem alike are listed where nothing holds the words, not even a dictation', async () => {
  const id = add('Meeting');
  nearest = [{ noteId: id, score: 0.35, start: 0 }];
  expect(await fake.call('searchNoteList', 'alarm code')).toMatchObject([{ id }]);
  bed.database.history.saveTranscription('The alarm code is on the yellow note');
  expect(await fake.call('searchNoteList', 'alarm code')).toEqual([]);
});

test('a mistyped name leads to the one that is written, and a word that is not there to nothing', async () => {
  const id = add('Call');
  bed.database.notes.updateNote(id, { content: 'Ask Ines Kowalczyk about the trunk.' });
  for (const typed of ['kowalcyk', 'Kovaltzyk'])
    expect(await fake.call('searchNoteList', typed)).toMatchObject([
      { id, respelled: expect.stringContaining('kowalczyk'), found: { of: 'content' } },
    ]);
  expect(await fake.call('searchNoteList', 'zebra')).toEqual([]);
});

test('words are searched while the index cannot help', async () => {
  const id = add('trip');
  vectors.search = async () => {
    throw new Error('gone');
  };
  expect(await findByMeaning('trip')).toEqual([id]);
  vectors.isReady = () => false;
  expect(await findByMeaning('trip')).toEqual([id]);
  expect(await fake.call('searchNotes', 'trip', null, null, null)).toMatchObject([{ id }]);
  expect(await fake.call('semanticReindexAll')).toEqual({ success: false, error: 'Vector index not ready' });
});

test('every live note is indexed anew, and windows see how far it is and where to go on', async () => {
  expect(await fake.call('semanticReindexAll')).toEqual({ success: true, indexed: 0 });
  for (let note = 0; note < 120; note++) add('a');
  bed.database.deletedNotes.deleteNotes([add('b')]);
  expect(await fake.call('semanticReindexAll')).toEqual({ success: false, indexed: 70 });
  expect(fake.pushed).toEqual(
    [50, 100, 120].map((done) => ['onSemanticReindexProgress', { done, total: 120, reached: 71 }]),
  );
  expect(await fake.call('semanticReindexAll', 71)).toEqual({ success: true, indexed: 70 });
});
