import { expect, test } from 'vitest';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { DeletedNotes } from './deletedNotes.ts';

const bed = storageTestBed();
const exec = (sql: string) => bed.database.db?.exec(sql);
const count = (table: string) => bed.database.db?.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get();
const folderNamed = (name: string) => bed.database.containers.createFolder(name).folder?.id as number;
const noteIn = (folderId: number | null, noteType = 'personal'): NoteItem =>
  bed.database.notes.saveNote('a', 'b', noteType, null, null, folderId).note;

test('a restored note is the one that was deleted', () => {
  const { notes, deletedNotes } = bed.database;
  const { id } = noteIn(null, 'meeting');
  exec("UPDATE notes SET updated_at = '2000-01-01 00:00:00', transcript = '[]', transcript_meta = '{}'");
  const before = notes.getNote(id);
  expect(deletedNotes.deleteNotes([id, id, 99])).toEqual([id]);
  expect(deletedNotes.deleteNotes([id])).toEqual([]);
  expect(deletedNotes.restoreNote(id)).toEqual({ success: true, note: before, folder: null });
  expect(deletedNotes.restoreNote(id)).toEqual({ success: false, error: 'Note not found' });
});

test.each<[string, (work: number) => unknown, string, boolean]>([
  ['its folder stands', () => undefined, 'Work', false],
  ['its folder went with it', (work) => bed.database.containers.deleteFolder(work), 'Work', true],
  [
    'another folder took the name since',
    (work) => [bed.database.containers.deleteFolder(work), folderNamed('Work')],
    'Work',
    false,
  ],
  [
    'its folder is gone for good',
    (work) => exec(`PRAGMA foreign_keys = OFF; DELETE FROM folders WHERE id = ${work}`),
    'Meetings',
    false,
  ],
  ['its space is gone', () => exec('UPDATE notes SET space_id = 99'), 'Work', false],
])('a note finds its place when %s', (_case, change, place, revived) => {
  const { containers, deletedNotes } = bed.database;
  const work = folderNamed('Work');
  const { id } = noteIn(work, 'meeting');
  deletedNotes.deleteNotes([id]);
  change(work);
  const { note, folder } = deletedNotes.restoreNote(id);
  const live = containers.getFolders().find((candidate) => candidate.id === note?.folder_id);
  expect(live?.name).toBe(place);
  expect(folder ?? null).toEqual(revived ? live : null);
  expect(note?.space_id).toBe(containers.getPrivateSpaceId());
  expect(count('folders WHERE deleted_at IS NOT NULL')).toBe(0);
});

test('a note outside any folder stays there, unless its space is gone', () => {
  const { containers, notes, deletedNotes } = bed.database;
  const { id } = noteIn(null);
  notes.updateNote(id, { folder_id: null });
  deletedNotes.deleteNotes([id]);
  expect(deletedNotes.restoreNote(id).note?.folder_id).toBeNull();
  deletedNotes.deleteNotes([id]);
  exec('UPDATE notes SET space_id = 99');
  const { note } = deletedNotes.restoreNote(id);
  expect(containers.getFolderName(note?.folder_id ?? null)).toBe('Personal');
  deletedNotes.deleteNotes([id]);
  exec('DELETE FROM spaces');
  expect(deletedNotes.restoreNote(id)).toEqual({ success: false, error: 'Space not found' });
});

test('a purge takes all that belongs to a note, and a folder that waited for it', () => {
  const { containers, conversations, notes, deletedNotes } = bed.database;
  const work = folderNamed('Work');
  const kept = noteIn(null);
  const gone = [noteIn(work), noteIn(work)].map(({ id }) => id);
  for (const [noteId, folderId] of [
    [gone[0], null],
    [kept.id, null],
    [null, work],
  ]) {
    const chat = conversations.createAgentConversation('a', noteId, null, folderId);
    conversations.addAgentMessage(chat?.id ?? 0, 'user', 'b');
  }
  for (const id of [kept.id, ...gone]) {
    exec(`INSERT INTO speaker_mappings (note_id, speaker_id, display_name) VALUES (${id}, 'you', 'Ann');
      INSERT INTO note_speaker_embeddings VALUES (${id}, 'you', x'00')`);
  }
  containers.deleteFolder(work);
  expect(deletedNotes.purgeDeletedNotes([kept.id, gone[1] ?? 0, 99])).toEqual([gone[1]]);
  expect(count('folders WHERE deleted_at IS NOT NULL')).toBe(1);
  expect(deletedNotes.purgeDeletedNotes()).toEqual([gone[0]]);
  expect(notes.getAllNoteIdsIncludingDeleted()).toEqual([kept.id]);
  const tables = ['speaker_mappings', 'note_speaker_embeddings', 'agent_conversations', 'agent_messages'];
  expect(tables.map(count)).toEqual([1, 1, 1, 1]);
  expect(count('folders WHERE deleted_at IS NOT NULL')).toBe(0);
});

test('what was learned from notes is asked for before they go, and mended after', () => {
  const { containers, notes } = bed.database;
  const seen: unknown[] = [];
  const look = () => void seen.push(notes.getAllNoteIdsIncludingDeleted());
  const learned = {
    forget(ids: readonly number[]) {
      seen.push(ids);
      look();
      return look;
    },
  };
  const { id } = noteIn(null);
  bed.database.deletedNotes.deleteNotes([id]);
  new DeletedNotes(bed.database, containers, learned).purgeDeletedNotes();
  expect(seen).toEqual([[id], [id], []]);
});

test('a note stays 30 days', () => {
  const { deletedNotes } = bed.database;
  const times = ["datetime('now', '-30 days')", "datetime('now', '-30 days', '+1 minute')", "'yesterday'"];
  const ids = times.map((time) => {
    const { id } = noteIn(null);
    exec(`UPDATE notes SET deleted_at = ${time} WHERE id = ${id}`);
    return id;
  });
  expect(deletedNotes.purgeExpiredDeletedNotes()).toEqual([ids[0], ids[2]]);
});

test('the list shows all notes that were deleted, the last one first, without their texts', () => {
  const { deletedNotes } = bed.database;
  exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 502)
    INSERT INTO notes (title, deleted_at, folder_id, space_id)
      SELECT n, datetime('2026-01-01', (n / 2) || ' minutes'), 1, 1 FROM numbers;
    UPDATE notes SET deleted_at = 'nonsense' WHERE title = '502'`);
  const list = deletedNotes.getDeletedNotes();
  expect(list.map(({ title }) => Number(title))).toEqual([
    ...Array.from({ length: 501 }, (_, n) => 501 - n),
    502,
  ]);
  expect(list[0]).toMatchObject({ folder_name: 'Personal', deleted_at: '2026-01-01 04:10:00' });
  expect(list[0]).not.toHaveProperty('content');
  expect(deletedNotes.purgeDeletedNotes()).toHaveLength(502);
});

test('only an imported note can be taken back whole', () => {
  const { notes, deletedNotes } = bed.database;
  const imported = notes.saveNote('a', '', 'meeting', 'import:1').note;
  expect([imported, noteIn(null)].map(({ id }) => deletedNotes.discardImportedNote(id))).toEqual([
    true,
    false,
  ]);
  expect(notes.getAllNoteIdsIncludingDeleted()).toHaveLength(1);
});
