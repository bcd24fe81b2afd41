import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { createNotes } from '../notes/createNotes.ts';
import type { NoteNeighbours } from '../notes/noteNeighbours.ts';
import { idleNeighbours, signedOutAccount } from '../testing/idleNeighbours.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { createTrash } from './createTrash.ts';
import type { TeamAccount } from './teamRetention.ts';

const HOUR = 3_600_000;
const bed = storageTestBed();
let fake: ReturnType<typeof fakeHub>;
let account: TeamAccount;
let accountChanged: () => void;
let built: ReturnType<typeof createTrash>;
let sweeps: number;

function build(): ReturnType<typeof createTrash> {
  fake = fakeHub();
  const { database, logger } = bed;
  const { hub, pushed } = fake;
  const neighbours: NoteNeighbours = {
    ...idleNeighbours,
    files: { enabled: true, follow: () => void pushed.push(['files']) },
  };
  const { effects } = createNotes({ ...bed, neighbours, hub });
  return createTrash({
    database,
    userData: bed.userData,
    effects,
    meetingAudio: {
      sweepPurged: async () => {
        sweeps++;
        throw new Error('locked');
      },
    },
    dictationAudio: {
      deleteRecordings: (names) => ({ success: void pushed.push(['recordings', names]) === undefined }),
    },
    noteRestored: (id) => void pushed.push(['restored', id]),
    account,
    hub,
    logger,
  });
}

async function news(): Promise<unknown[][]> {
  for (let turn = 0; turn < 3; turn++) await nextTurn();
  return fake.pushed.splice(0);
}
const noteIn = (folderId: number | null = null) =>
  bed.database.notes.saveNote('a', 'b', 'personal', null, null, folderId).note.id;
const exec = (sql: string) => bed.database.db?.exec(sql);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  sweeps = 0;
  account = { ...signedOutAccount };
  built = build();
});
afterEach(async () => {
  built.stop();
  await news();
  vi.useRealTimers();
});

test('windows hear of a delete and a restore after the answer, with the folder first', async () => {
  const folderId = bed.database.containers.createFolder('Work').folder?.id as number;
  const id = noteIn(folderId);
  expect(fake.call('deleteNote', id)).toEqual({ success: true, id });
  expect(fake.call('deleteNote', id)).toEqual({ success: false, id });
  bed.database.containers.deleteFolder(folderId);
  expect(fake.pushed).toEqual([]);
  expect(await news()).toEqual([['onNoteDeleted', { id }], ['onDeletedNotesChanged'], ['files']]);
  expect(fake.call('getDeletedNotes')).toMatchObject([{ id, folder_name: 'Work' }]);

  const { note } = fake.call('restoreNote', id) as { note: unknown };
  expect(await news()).toEqual([
    ['onFoldersChanged'],
    ['onNoteAdded', note],
    ['files'],
    ['onDeletedNotesChanged'],
    ['restored', id],
  ]);
  for (const wrong of [id, 0, 1.5, String(id)]) {
    expect(fake.call('restoreNote', wrong)).toEqual({ success: false, error: 'Note not found' });
  }
  expect(await news()).toEqual([]);
});

test('a deleted folder comes back whole, and the windows hear of it once', async () => {
  const { containers, notes } = bed.database;
  const folderId = containers.createFolder('Work').folder?.id as number;
  const ids = [noteIn(folderId), noteIn(folderId), noteIn(folderId)];
  expect(containers.deleteFolder(folderId)).toMatchObject({ noteIds: ids });
  await news();
  expect(await fake.call('restoreNotes', [...ids, 99, 'all'])).toEqual({ success: true, restored: ids });
  expect(containers.getLiveFolder(folderId)).toMatchObject({ name: 'Work' });
  expect(ids.map((id) => notes.getNote(id)?.folder_id)).toEqual([folderId, folderId, folderId]);
  const told = (await news()).map(([name]) => name);
  expect(told.filter((name) => name !== 'files' && name !== 'restored')).toEqual([
    'onFoldersChanged',
    'onManyNotesAdded',
    'onDeletedNotesChanged',
  ]);
  expect(await fake.call('restoreNotes', ids)).toEqual({ success: true, restored: [] });
  expect(await fake.call('restoreNotes', [99])).toEqual({ success: false, restored: [] });
  expect(await fake.call('restoreNotes', 'all')).toEqual({ success: false, restored: [] });
});

test('"Delete now" takes the chosen notes that lie there, then their recordings', async () => {
  const [first, second, live, last] = [noteIn(), noteIn(), noteIn(), noteIn()] as const;
  built.trash.deleteNotes([first, second, last]);
  await news();
  expect(fake.call('purgeDeletedNotes', [0, -1, '7'])).toEqual({ success: false, purged: [] });
  const chosen = [last, live, second, last, -last, String(first)];
  expect(fake.call('purgeDeletedNotes', chosen)).toEqual({ success: true, purged: [last, second] });
  expect(sweeps).toBe(0);
  expect(await news()).toEqual([['files'], ['onDeletedNotesChanged']]);
  expect(sweeps).toBe(1);
  expect(fake.call('emptyDeletedNotes')).toEqual({ success: true, purged: [first] });
  await news();
  expect(sweeps).toBe(2);

  // What was locked, or left by a crash, goes a minute after each start, and every few hours.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sweeps).toBe(3);
  await vi.advanceTimersByTimeAsync(6 * HOUR);
  expect(sweeps).toBe(4);
});

test('time runs out at a start, and each day while the application runs', async () => {
  const expire = () => exec("UPDATE notes SET deleted_at = datetime('now', '-31 days')");
  const kept = () => bed.database.notes.getAllNoteIdsIncludingDeleted();
  noteIn();
  expire();
  exec("INSERT INTO transcriptions (id, text, deleted_at) VALUES (5, '', '2020-01-01')");
  built.trash.purgeTombstones();
  expect(await news()).toEqual([['recordings', ['5']], ['files']]);
  expect(kept()).toEqual([]);
  noteIn();
  expire();
  vi.advanceTimersByTime(24 * HOUR);
  expect(await news()).toEqual([['onDeletedNotesChanged'], ['files']]);
  expect(kept()).toEqual([]);
  bed.database.cleanup();
  expect(built.trash.purgeExpiredDeletedNotes()).toEqual([]);
  expect(built.trash.purgeTombstones()).toEqual({ noteIds: [], transcriptionIds: [] });
});

test('a team that keeps shared notes for 30 days has older ones moved', () => {
  const [shared, own] = ['Team', 'Own'].map((name) => bed.database.containers.createFolder(name).folder?.id);
  exec(`UPDATE folders SET shared_space_id = 'team' WHERE id = ${shared}`);
  const [old, fresh, personal] = [noteIn(shared), noteIn(shared), noteIn(own)];
  exec(`UPDATE notes SET updated_at = datetime('now', '-31 days') WHERE id IN (${old}, ${personal})`);
  const moved = () => bed.database.deletedNotes.getDeletedNotes().map(({ id }) => id);

  account.onChange = (listener) => {
    accountChanged = listener;
    return () => undefined;
  };
  built.startTeamRetention();
  built.startTeamRetention();
  vi.advanceTimersByTime(60_000);
  expect(moved()).toEqual([]);
  account.getOrg = () => ({ policy: { retentionDays: 30 } });
  accountChanged();
  vi.advanceTimersByTime(9_000);
  accountChanged();
  vi.advanceTimersByTime(9_000);
  expect(moved()).toEqual([]);
  vi.advanceTimersByTime(1_000);
  expect(moved()).toEqual([old]);
  expect(bed.database.notes.isLive(fresh)).toBe(true);

  bed.database.deletedNotes.restoreNote(old);
  vi.advanceTimersByTime(24 * HOUR);
  expect(moved()).toEqual([old]);
  account.getOrg = () => {
    throw new Error('unreadable');
  };
  vi.advanceTimersByTime(24 * HOUR);
  built.stop();
  expect(vi.getTimerCount()).toBe(0);
});
