import { expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';

const bed = storageTestBed();

const EARLIER_VERSION = `
  INSERT INTO folders (id, name, space_id, sync_status, deleted_at) VALUES
    (10, 'On its way out', 1, 'folder_delete_pending', NULL),
    (11, 'Deleted long ago', 1, 'synced', datetime('now', '-40 days'));
  INSERT INTO notes (id, title, space_id, folder_id, sync_status, deleted_at) VALUES
    (1, 'in a folder on its way out', 1, 10, 'synced', NULL),
    (2, 'on its way out', 1, 1, 'folder_delete_pending', NULL),
    (3, 'live in a deleted folder', 1, 11, 'synced', NULL),
    (4, 'expired', 1, 1, 'synced', datetime('now', '-40 days')),
    (5, 'deleted', 1, 1, 'synced', datetime('now', '-1 days')),
    (6, 'live', 1, 1, 'synced', NULL);
  INSERT INTO agent_conversations (id, note_id, folder_id, sync_status, deleted_at) VALUES
    (1, NULL, 10, 'synced', NULL), (2, NULL, NULL, 'synced', '2020-01-01'),
    (3, NULL, NULL, 'folder_delete_pending', NULL), (4, 5, NULL, 'synced', NULL), (5, NULL, 11, 'synced', NULL);
  INSERT INTO transcriptions (id, text, deleted_at) VALUES (1, 'a', '2020-01-01'), (2, 'b', NULL);
  INSERT INTO custom_dictionary (word, deleted_at) VALUES ('a', '2020-01-01'), ('b', NULL);
  INSERT INTO snippets (trigger, replacement, deleted_at) VALUES ('a', 'b', '2020-01-01'), ('b', 'c', NULL);
  INSERT INTO spaces (id, kind, name) VALUES (9, 'team', 'Team');
  INSERT INTO optimistic_folder_delete_rows (folder_id, entity_type, entity_id) VALUES (10, 'note', 1)`;

test('what earlier versions only marked is gone after one start, and nothing else', () => {
  const { db, leftovers, deletedNotes } = bed.database;
  const ids = (table: string) => db?.prepare(`SELECT id FROM ${table} ORDER BY id`).pluck().all();
  db?.exec(EARLIER_VERSION);
  expect(leftovers.purgeTombstones()).toEqual({ noteIds: [1, 2, 4], transcriptionIds: [1] });
  const tables = [
    'notes',
    'agent_conversations',
    'transcriptions',
    'custom_dictionary',
    'snippets',
    'spaces',
  ];
  expect(Object.fromEntries(tables.map((table) => [table, ids(table)]))).toEqual({
    notes: [3, 5, 6],
    agent_conversations: [4, 5],
    transcriptions: [2],
    custom_dictionary: [2],
    snippets: [2],
    spaces: [1],
  });
  expect(db?.prepare('SELECT * FROM optimistic_folder_delete_rows').all()).toEqual([]);
  // It was in every list until now, so it gets its own time, not what is left of the folder's.
  expect(deletedNotes.getDeletedNotes().map(({ id }) => id)).toEqual([3, 5]);
  expect(leftovers.purgeTombstones()).toEqual({ noteIds: [], transcriptionIds: [] });
});
