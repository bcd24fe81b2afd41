import { expect, test } from 'vitest';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import type { NoteChanges } from './notes.ts';

const bed = storageTestBed();
const folderNameOf = ({ folder_id }: NoteItem) =>
  folder_id && bed.database.containers.getFolderName(folder_id);
const folderNamed = (name: string) => bed.database.containers.createFolder(name).folder?.id as number;

/** Takes a row's last edit back to the year 2000. */
function age(id: number): void {
  bed.database.sql("UPDATE notes SET updated_at = '2000-01-01 00:00:00' WHERE id = ?").run(id);
}

test('a new note lies in the folder for its kind, or where it was put', () => {
  const { notes, containers } = bed.database;
  const work = folderNamed('Work');
  const places = [
    notes.saveNote('a', '').note,
    notes.saveNote('b', '', 'upload').note,
    notes.saveNote('c', '', 'meeting').note,
    notes.saveNote('d', '', 'meeting', null, null, work, 99).note,
    notes.saveNote('e', '', 'personal', null, null, 0).note,
  ];
  expect(places.map(folderNameOf)).toEqual(['Personal', 'Personal', 'Meetings', 'Work', 'Personal']);
  expect(new Set(places.map(({ space_id }) => space_id))).toEqual(new Set([containers.getPrivateSpaceId()]));

  containers.deleteFolder(work);
  expect(() => notes.saveNote('f', '', 'personal', null, null, work)).toThrow('Folder not found');
  expect(() => notes.saveNote('f', '', 'personal', null, null, null, 99)).toThrow('Space not found');
  expect(notes.getAllNoteIdsIncludingDeleted()).toHaveLength(5);
});

test('an update writes what belongs to the user and leaves the rest alone', () => {
  const { notes } = bed.database;
  const { note } = notes.saveNote('Old', 'body', 'upload', 'call.wav', 12);
  const work = folderNamed('Work');
  const sent = {
    title: 'New',
    folder_id: work,
    space_id: 99,
    note_type: 'nonsense',
    client_note_id: 'stolen',
    deleted_at: 'now',
  } as unknown as NoteChanges;
  expect(notes.updateNote(note.id, sent, { origin: 'typing' })).toEqual({
    success: true,
    note: { ...note, title: 'New', folder_id: work, updated_at: expect.any(String) },
  });
  const cleared = notes.updateNote(note.id, { folder_id: null, audio_duration_seconds: null }).note;
  expect(cleared).toMatchObject({ folder_id: null, audio_duration_seconds: null, space_id: note.space_id });
});

test.each<[NoteChanges, string | undefined]>([
  [{ folder_id: 99 }, 'Folder not found'],
  [{ space_id: 99 }, 'Space not found'],
  [{ space_id: null }, 'Space not found'],
  [{ audio_duration_seconds: 0 }, 'Invalid audio duration'],
  [{ note_type: 'other' as never }, undefined],
  [{}, undefined],
])('an update to %j is refused', (changes, error) => {
  const { notes } = bed.database;
  const { note } = notes.saveNote('a', 'b');
  age(note.id);
  expect(notes.updateNote(note.id, changes)).toEqual({ success: false, error });
  expect(notes.getNote(note.id)?.updated_at).toBe('2000-01-01 00:00:00');
  expect(notes.updateNote(99, changes)).toEqual({ success: false, error: 'Note not found' });
});

test('only an edit counts as one', () => {
  const { notes } = bed.database;
  const { id } = notes.saveNote('a', 'b').note;
  age(id);
  notes.updateNote(id, { transcript: '[]' }, { touch: false });
  expect(notes.getNote(id)?.updated_at).toBe('2000-01-01 00:00:00');
  notes.updateNote(id, { transcript: '[]' });
  expect(notes.getNote(id)?.updated_at).not.toBe('2000-01-01 00:00:00');
});

test.each([
  [1, Date.UTC(2024, 2, 5, 14, 7, 9, 800), '2024-03-05 14:07:09'],
  [1, 0, null],
  [1, -5, null],
  [1, Number.NaN, null],
  [1, 1e300, null],
  [2, 5, null],
  [1.5, 5, null],
])('note %d happened at %d: %s', (id, epochMs, createdAt) => {
  const { notes } = bed.database;
  const { note } = notes.saveNote('a', 'b');
  expect(notes.setNoteCreatedAt(id, epochMs)).toBe(createdAt !== null);
  expect(notes.getNote(1)?.created_at).toBe(createdAt ?? note.created_at);
});
