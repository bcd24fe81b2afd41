/*
 * Runs imports against a real test database and reads the stored notes back. The cases cover
 * repeated and broken rows, a folder that has become shared, a disk that fills up midway, and the
 * import of a single note. Each test imports first and then repeats or varies the import, because
 * most rules concern what is already stored.
 */
import { expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';
import type { ImportedNoteRow } from './importedNotes.ts';

const bed = storageTestBed();
/**
 * The id doubles as the title, so a row needs nothing but an id to be valid.
 */
const row = (clientNoteId: string, more: Partial<ImportedNoteRow> = {}): ImportedNoteRow => ({
  clientNoteId,
  title: clientNoteId,
  content: '',
  sourceFile: null,
  transcript: null,
  participants: null,
  createdAt: '2020-01-01 00:00:00',
  ...more,
});

test('an import adds what is new, once, and names what it could not add', () => {
  const { importedNotes, notes, containers } = bed.database;
  // The null title of `b` breaks a constraint in the database, which costs that row alone: `a` and
  // `c` still go in.
  const first = importedNotes.importNotes([row('a'), row('b', { title: null as never }), row('c')]);
  expect(first).toEqual({
    success: true,
    imported: 2,
    skipped: 0,
    folderId: containers.findLiveFolder('Imported', containers.getPrivateSpaceId())?.id,
    noteIds: [expect.any(Number), expect.any(Number)],
    errors: [{ clientNoteId: 'b', error: 'NOT NULL constraint failed: notes.title' }],
  });
  const [id = 0] = first.noteIds;
  const stored = notes.getNote(id);
  expect(stored).toMatchObject({
    note_type: 'meeting',
    created_at: '2020-01-01 00:00:00',
    updated_at: '2020-01-01 00:00:00',
  });

  // Deleting the folder takes note `a` with it, so the next import meets a deleted note under a
  // known id.
  containers.deleteFolder(first.folderId as number);
  const again = importedNotes.importNotes([row('a', { title: 'changed' }), row('d', { createdAt: null })]);
  expect(again).toMatchObject({ imported: 1, skipped: 1, errors: [] });
  // The title `changed` was not taken over, and the deletion was not undone.
  expect(notes.getNote(id)).toEqual({ ...stored, deleted_at: expect.any(String) });
  // `b` failed and was never stored. The entry with quotes in it would match `x` or break the
  // statement if ids were pasted into the SQL.
  expect(importedNotes.getExistingClientNoteIds(['a', 'b', "c', 'x", 'd']).sort()).toEqual(['a', 'd']);
});

test('no import lands where others read', () => {
  const { importedNotes, containers } = bed.database;
  const { folderId } = importedNotes.importNotes([row('a')]);
  bed.database.sql("UPDATE folders SET shared_space_id = 'team' WHERE id = ?").run(folderId);
  // The `Imported` folder is shared by now, so the note goes to the default folder for meetings.
  expect(containers.getFolderName(importedNotes.importNotes([row('b')]).folderId)).toBe('Meetings');
});

test('a full disk takes back the whole import and leaves the rest as it was', () => {
  const { importedNotes, notes, db } = bed.database;
  const { note } = notes.saveNote('a', 'kept');
  // Leaves room for 20 more pages, about 80 kB at SQLite's usual 4,096 bytes, while the 200 rows
  // bring 2,000 characters each, about 400 kB.
  db?.pragma(`max_page_count = ${Number(db.pragma('page_count', { simple: true })) + 20}`);
  const rows = Array.from({ length: 200 }, (_, number) => row(`${number}`, { content: 'word '.repeat(400) }));
  expect(() => importedNotes.importNotes(rows)).toThrow('database or disk is full');
  expect(notes.getAllNoteIdsIncludingDeleted()).toEqual([note.id]);

  db?.pragma('max_page_count = 1000000');
  // All 200 count as new, which shows that no row of the failed import stayed behind.
  expect(importedNotes.importNotes(rows).imported).toBe(200);
});

test('a single imported note takes the folder of its kind, and the stored one wins', () => {
  const { importedNotes, containers } = bed.database;
  const imported = {
    clientNoteId: 'x',
    sourceFile: 'other:1_2',
    title: 'Call',
    transcriptMeta: { pins: [1] },
    createdAt: '2021-02-03 04:05:06',
  };
  const { created, note } = importedNotes.createImportedNote(imported);
  expect([created, containers.getFolderName(note?.folder_id ?? null)]).toEqual([true, 'Meetings']);
  expect(note).toMatchObject({
    content: '',
    transcript_meta: '{"pins":[1]}',
    updated_at: '2021-02-03 04:05:06',
  });
  // The second call gives back the stored note with its title `Call`, not the one it was offered.
  expect(importedNotes.createImportedNote({ ...imported, title: 'Other' })).toEqual({
    success: true,
    created: false,
    note,
  });
  expect(importedNotes.getNotesBySourcePrefix('other:1_')).toHaveLength(1);
  // Unescaped, the two underscores would match any two characters and so find `other:1_2`.
  expect(importedNotes.getNotesBySourcePrefix('other:__')).toEqual([]);

  // Comes to about 400,000 characters of JSON.
  const tooLarge = { pins: Array(200_000).fill(1) };
  expect(() => importedNotes.createImportedNote({ ...imported, clientNoteId: '' })).toThrow(
    'Missing clientNoteId',
  );
  expect(() => importedNotes.createImportedNote({ ...imported, transcriptMeta: tooLarge })).toThrow(
    'Transcript metadata is too large',
  );
});
