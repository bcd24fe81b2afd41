/*
 * Exercises folders and the private space through a database from the test bed, comparing whole
 * answers and the exact wording of refusals. Notes are made through the same database, so
 * deletions and counts can be checked from both sides. Raw SQL sets up states directly, such as a
 * shared folder or a note deleted long ago.
 */
import { beforeEach, expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';
import type { Containers } from './containers.ts';

const bed = storageTestBed();
let containers: Containers;
beforeEach(() => {
  containers = bed.database.containers;
});
/**
 * The cast hides a refusal: the id is undefined where the name is already taken, so give it a name
 * that no live folder has.
 */
const folderNamed = (name: string) => containers.createFolder(name).folder?.id as number;
const names = () => containers.getFolders().map(({ name }) => name);

test('folders of a space differ in name and stand in the order in which they came', () => {
  // A new folder gets the highest sort order of its space plus one. The built-in ones end at 2, so
  // this one gets 3.
  expect(containers.createFolder('  Work ').folder).toMatchObject({
    name: 'Work',
    is_default: 0,
    sort_order: 3,
  });
  expect(containers.createFolder('Work')).toEqual({
    success: false,
    error: 'A folder with that name already exists',
  });
  // Only the case differs from "Work", and names are compared exactly, so this one is accepted.
  folderNamed('work');
  containers.deleteFolder(folderNamed('Last'));
  expect(names()).toEqual(['Personal', 'Meetings', 'Videos', 'Work', 'work']);
  expect(containers.createFolder(' ')).toEqual({ success: false, error: 'Folder name is required' });
  expect(containers.createFolder('a', 99)).toEqual({ success: false, error: 'Space not found' });
});

test('a shared folder takes its new name along, and built-in folders keep theirs', () => {
  const work = folderNamed('Work');
  const [personal] = containers.getFolders();
  // Trimmed, this is the name it already has. The namesake found is the folder itself, which is no
  // clash.
  expect(containers.renameFolder(work, ' Work ').folder).toMatchObject({ name: 'Work', shared_name: null });
  bed.database.db?.exec(
    `UPDATE folders SET shared_space_id = 'team', shared_name = 'Labour' WHERE id = ${work}`,
  );
  expect(containers.renameFolder(work, 'Play').folder).toMatchObject({ name: 'Play', shared_name: 'Play' });
  // The order of the checks shows here: folder 99 with an empty name answers that the folder is
  // missing, not that a name is required.
  const refusals = [
    containers.renameFolder(work, 'Meetings'),
    containers.renameFolder(work, ''),
    containers.renameFolder(99, ''),
    containers.renameFolder(personal?.id ?? 0, 'Mine'),
    containers.deleteFolder(personal?.id ?? 0),
    containers.deleteFolder(99),
  ];
  expect(refusals.map(({ error }) => error)).toEqual([
    'A folder with that name already exists',
    'Folder name is required',
    'Folder not found',
    'Cannot rename default folders',
    'Cannot delete default folders',
    'Folder not found',
  ]);
});

test('a deleted folder waits for its notes, and one without any is gone at once', () => {
  const { notes, db } = bed.database;
  const rows = () => db?.prepare('SELECT id, deleted_at FROM folders WHERE is_default = 0').all();
  containers.deleteFolder(folderNamed('Empty'));
  expect(rows()).toEqual([]);

  const id = folderNamed('Work');
  const noteIds = ['a', 'b'].map((title) => notes.saveNote(title, '', 'personal', null, null, id).note.id);
  // Deleted before its folder, so the call must neither report this note nor move its time
  // forward.
  db?.exec(`UPDATE notes SET deleted_at = '2020-01-01 00:00:00' WHERE id = ${noteIds[0]}`);
  expect(containers.deleteFolder(id)).toEqual({ success: true, id, noteIds: [noteIds[1]] });
  const [earlier, now] = noteIds.map((noteId) => notes.getNote(noteId)?.deleted_at);
  // The folder's row stays while notes point at it, and bears the same time as the note that went
  // with it, since both are set from one reading of the clock.
  expect([earlier, rows()]).toEqual(['2020-01-01 00:00:00', [{ id, deleted_at: now }]]);
  // A hidden folder does not hold on to its name; a new one gets a row of its own.
  expect(folderNamed('Work')).not.toBe(id);
});

test('live notes are counted by folder, those outside any under their space', () => {
  const { notes } = bed.database;
  const space_id = containers.getPrivateSpaceId();
  const personal = notes.saveNote('a', '').note;
  notes.saveNote('b', '');
  // Saved without a folder, a note lands in the default one, so this one has to be moved out to
  // count under the space.
  notes.updateNote(notes.saveNote('c', '').note.id, { folder_id: null });
  expect(containers.getFolderNoteCounts()).toEqual([
    { space_id, folder_id: null, count: 1 },
    { space_id, folder_id: personal.folder_id, count: 2 },
  ]);
});

test('the private space has an emoji of the user and the name it came with', () => {
  const id = containers.getPrivateSpaceId() as number;
  // Broken JSON must read as an empty list, not fail the whole query.
  bed.database.db?.exec("UPDATE spaces SET teams = 'torn ['");
  // Null still counts as a name given, and the refusal comes before the emoji is stored, which is
  // why it is still null below.
  expect(containers.updateSpace(id, { emoji: 'x', name: null }).error).toBe(
    'Cannot rename the private space',
  );
  expect(containers.updateSpace(id, {})).toEqual({ success: false });
  expect(containers.updateSpace(99, { emoji: 'x' }).error).toBe('Space not found');
  expect(containers.getSpaces()).toEqual([
    expect.objectContaining({ name: 'Personal', emoji: null, teams: [] }),
  ]);
  expect(containers.updateSpace(id, { emoji: 'y' }).space?.emoji).toBe('y');
});
