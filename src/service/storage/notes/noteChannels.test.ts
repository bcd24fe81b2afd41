/*
 * Drives the notes' channels through a fake hub on the test bed's database, and checks what they
 * answer, store and announce. Pushes to windows and calls to the neighbours land in one list, so a
 * test can compare their order across both. Answers come at once and announcements some turns
 * later, which is why tests wait for the news before they look. Calling start again on the same
 * database stands for a restart, and a second connection that holds the write lock stands for
 * another program.
 */
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import BetterSqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { parseTranscriptSegments } from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { idleNeighbours } from '../testing/idleNeighbours.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { createNotes } from './createNotes.ts';
import type { NoteNeighbours } from './noteNeighbours.ts';

const bed = storageTestBed();
/**
 * Replaced at each start, so a call made after a restart goes to the new hub.
 */
let call: ReturnType<typeof fakeHub>['call'];
/** What windows, the files and the other areas heard, in its order. */
let heard: unknown[][];
/**
 * Tests swap functions on this object after start, and the channels are expected to ask it anew at
 * each call.
 */
let neighbours: NoteNeighbours;

/** As at a start of the application. */
function start(): void {
  const { hub, ...fake } = fakeHub();
  call = fake.call;
  // The same array as the hub's, not a copy: the neighbours' calls below are pushed between the
  // windows' messages.
  heard = fake.pushed;
  const hear =
    (name: string) =>
    (...values: unknown[]) =>
      void heard.push([name, ...values]);
  // Both levels are spread, so that a test which replaces a function here leaves the shared
  // idleNeighbours alone.
  neighbours = {
    ...idleNeighbours,
    files: { enabled: true, follow: hear('files') },
    labels: { noteChanged: hear('label') },
    meetings: { ...idleNeighbours.meetings, participantsChanged: ({ id }) => hear('invitees')(id) },
  };
  createNotes({ ...bed, neighbours, hub });
}
beforeEach(start);

/** Everything that was heard since the last time. */
async function news(): Promise<unknown[][]> {
  // Announcements follow in later turns of the event loop, so one look right after a call would
  // miss them.
  for (let turn = 0; turn < 3; turn++) await nextTurn();
  // Emptied in place, as the hub goes on pushing into this very array.
  return heard.splice(0);
}
const save = (...note: unknown[]) => (call('saveNote', ...note) as { note: NoteItem }).note;

// What a test has left waiting runs out here, before the next start puts another list in place.
afterEach(news);

test('the answer comes first; then the windows and the files hear of a note', async () => {
  const note = save('Title', 'Body', 'meeting');
  const { id } = note;
  expect(heard).toEqual([]);
  expect(await news()).toEqual([['onNoteAdded', note], ['files']]);

  const changes = { enhanced_content: 'Better', transcript: '[{}]', participants: '[]', folder_id: null };
  const { note: updated } = call('updateNote', id, changes) as { note: NoteItem };
  expect(await news()).toEqual([['invitees', id], ['label', id], ['onNoteUpdated', updated], ['files']]);
});

test('a note that is deleted before it is indexed stays out of the index', async () => {
  const { containers } = bed.database;
  const folderId = containers.createFolder('Work').folder?.id as number;
  const { id } = save('a', '', 'personal', null, null, folderId);
  // Deleted in the same turn as the save, before any announcement went out. The note is still
  // announced first, and then its folder's end.
  call('deleteFolder', folderId);
  expect(await news()).toEqual([
    ['onNoteAdded', expect.objectContaining({ id })],
    ['files'],
    ['onFolderDeleted', { id: folderId }],
    ['onDeletedNotesChanged'],
    ['files'],
    ['files'],
  ]);
  expect(call('updateNote', id, { title: 'b' })).toEqual({ success: false, error: 'Note not found' });
});

test('what was typed while another program held the database is stored by the next start, once', async () => {
  const { id } = save('a', 'Old');
  const other = new BetterSqlite(join(bed.userData, 'transcriptions.db'));
  other.exec('BEGIN IMMEDIATE');
  // Refused changes add up by field: the title comes from the second, the content from the third,
  // which replaces "Typed".
  for (const changes of [{ content: 'Typed' }, { title: 'b' }, { content: 'Typed on' }])
    expect(() => call('updateNote', id, changes)).toThrow('locked');
  // Closing the connection ends its open transaction and frees the lock.
  other.close();
  start();
  expect(bed.database.notes.getNote(id)).toMatchObject({ title: 'b', content: 'Typed on' });
  // If the held changes were stored a second time, the next start would put "Typed on" back over
  // this.
  call('updateNote', id, { content: 'Newer' });
  start();
  expect(bed.database.notes.getNote(id)).toMatchObject({ title: 'b', content: 'Newer' });
});

test('a save leaves what came into the note while it was on its way, and misses nothing that was never stored', () => {
  const { id } = save('Call', 'Hello');
  // Over is the text that the typing began from, which may differ from what is stored by now.
  const typed = (content: string, over: string) =>
    (call('updateNote', id, { content }, { origin: 'typing', over }) as { note: NoteItem }).note.content;
  call('updateNote', id, { content: 'Hello\n\nTheirs' });
  // From "Hello", one side made "Hello there" and the other added "Theirs" below; both changes end
  // up in the note.
  expect(typed('Hello there', 'Hello')).toBe('Hello there\n\nTheirs');

  const other = new BetterSqlite(join(bed.userData, 'transcriptions.db'));
  other.exec('BEGIN IMMEDIATE');
  expect(() => typed('Typed\n\nMeanwhile', 'Hello there\n\nTheirs')).toThrow();
  other.close();
  // This builds on a text that the lock kept out of the database. The row still holds "Theirs",
  // which the user had already typed over, so it must not return.
  expect(typed('Typed\n\nMeanwhile, too', 'Typed\n\nMeanwhile')).toBe('Typed\n\nMeanwhile, too');
});

test('a new note that the database refuses from its first letter is made as soon as it is free, once', async () => {
  const { note: old } = bed.database.notes.saveNote('Old', 'Before');
  const other = new BetterSqlite(join(bed.userData, 'transcriptions.db'));
  other.exec('BEGIN IMMEDIATE');
  // Both writes below carry the same identity, and so make one note with the later content,
  // "Tent".
  const note = { identity: 'f3a1', title: 'Trip', folderId: 99, spaceId: null };
  // Set before the first refusal, so that timers started from here on obey the test. Other timers
  // stay real.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  for (const content of ['Te', 'Tent'])
    expect(() => call('writeNewNote', { ...note, content })).toThrow('locked');
  expect(() => call('updateNote', old.id, { content: 'After' })).toThrow('locked');
  // A restart while the lock still holds: the refused texts have to outlast it, and are read back
  // although the row still says "Before".
  start();
  // Whoever writes on there builds on what he has written
  expect(call('getNote', old.id)).toMatchObject({ content: 'After' });
  other.close();
  // No call from a window is needed: within these ten seconds the waiting texts are tried again.
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  const texts = () =>
    bed.database.sql('SELECT title, content FROM notes WHERE deleted_at IS NULL ORDER BY id').raw().all();
  const stored = [
    ['Old', 'After'],
    ['Trip', 'Tent'],
  ];
  expect(texts()).toEqual(stored);
  // The same identity again, and one more start, must not add a second "Trip".
  call('writeNewNote', { ...note, content: 'Tent' });
  start();
  expect(texts()).toEqual(stored);
});

test('a line is corrected in the transcript as it stands by now, whatever else was changed there', () => {
  const said = { source: 'system', speaker: 'speaker_0', text: 'Koval Chick is here.', timestamp: 1 };
  const { id } = save('a', '', 'meeting');
  const write = (...lines: object[]) => call('updateNote', id, { transcript: JSON.stringify(lines) });
  write(said);
  // The lines were written without an id; parsing gives them one, by which the corrections below
  // name a line.
  const [{ id: line = '' } = {}] = parseTranscriptSegments(bed.database.notes.getNote(id)?.transcript);
  // The first line now has other words and an unknown key, while the second keeps the old words at
  // another time. The id must still lead to the first.
  write({ ...said, text: 'Kowalczyk is here.', mood: 'calm' }, { ...said, timestamp: 9 });
  const named = { speakerName: 'Ana', speakerStatus: 'locked', speakerLocked: true };
  expect(call('correctNoteLines', id, [{ id: line, ...named }])).toMatchObject({ success: true });
  expect(JSON.parse(bed.database.notes.getNote(id)?.transcript ?? '')).toMatchObject([
    { ...named, text: 'Kowalczyk is here.', mood: 'calm' },
    { speakerStatus: 'confirmed' },
  ]);
  // A null takes the name away but leaves the lock. New words set textEdited, by which missedTexts
  // tells the user's own words from those that the work after a meeting may replace.
  call('correctNoteLines', id, [{ id: line, text: 'Kowalczyk.', speakerName: null }]);
  expect(JSON.parse(bed.database.notes.getNote(id)?.transcript ?? '')[0]).toEqual({
    ...said,
    ...named,
    speakerName: undefined,
    speakerLockSource: 'user',
    text: 'Kowalczyk.',
    textEdited: true,
    mood: 'calm',
  });
});

test('a transcript that is being rewritten takes no change', async () => {
  const { id } = save('a', '', 'meeting');
  // Set after start, so the lock has to be looked up when the call comes.
  neighbours.meetings.isTranscriptLocked = () => true;
  await news();
  expect(call('updateNote', id, { transcript: null })).toEqual({
    success: false,
    error: 'TRANSCRIPT_BUSY',
  });
  expect(await news()).toEqual([]);
  // Even an empty list of corrections is refused, while a new title below goes through: the lock
  // covers the transcript alone.
  expect(call('correctNoteLines', id, [])).toMatchObject({ error: 'TRANSCRIPT_BUSY' });
  expect(call('updateNote', id, { title: 'b' })).toMatchObject({ success: true });
});

test('windows and files hear of folders, and a shared one goes only by who may delete it', async () => {
  const { folder } = call('createFolder', ' Work ') as { folder: { id: number } };
  call('renameFolder', folder.id, 'Play');
  expect(await news()).toEqual([['onFoldersChanged'], ['files'], ['onFoldersChanged'], ['files']]);
  neighbours.canDeleteFolder = () => false;
  expect(await call('deleteFolder', folder.id)).toEqual({
    success: false,
    error: 'shared_folder_admin_only',
  });
  // The notes are saved past the hub, so no onNoteAdded mixes with the news of the deletion.
  neighbours.canDeleteFolder = () => true;
  // More than go in one step
  const add = () => bed.database.notes.saveNote('', '', 'personal', null, null, folder.id).note.id;
  const noteIds = Array.from({ length: 401 }, add);
  // All 401 ids come back in one answer, and the windows hear of one deletion, however many steps
  // it took.
  expect(await call('deleteFolder', folder.id)).toEqual({ success: true, id: folder.id, noteIds });
  expect(await news()).toEqual([
    ['onFolderDeleted', { id: folder.id }],
    ['onDeletedNotesChanged'],
    ['files'],
    ['files'],
  ]);
});

test('marks on a meeting reach the windows alone', async () => {
  const { id } = save('a', '', 'meeting');
  await news();
  const consent = { success: true, at: expect.any(String), policy: 'remind' };
  expect(call('markNoteConsent', id, { policy: 'remind' })).toEqual(consent);
  // "off" is no stricter than "remind", so the first mark stands and is answered again. Nothing
  // changed, hence two updates below for three calls.
  expect(call('markNoteConsent', id, { policy: 'off' })).toEqual(consent);
  call('updateNoteTranscriptMeta', id, { pins: [1] });
  expect((await news()).map(([name]) => name)).toEqual(['onNoteUpdated', 'onNoteUpdated']);
  // An id that is no whole number is refused as invalid, but an unknown one gets the answer of a
  // mark that failed.
  expect(call('markNoteConsent', '1')).toEqual({ success: false, error: 'Invalid note id' });
  expect(call('updateNoteTranscriptMeta', 1.5, {})).toEqual({ success: false, error: 'Invalid note id' });
  expect(call('markNoteConsent', 99)).toEqual({ success: false, at: null, policy: null });
});

test('lists answer odd questions with sound lists', () => {
  save('a', '', 'meeting');
  expect(call('getNotesByKind', 'upload')).toEqual([]);
  // A limit that is no number does not empty the list.
  expect(call('getNotesByKind', 'meeting', 'many')).toHaveLength(1);
  expect(call('getNotesPage', 'first')).toMatchObject({ total: 1, nextCursor: null });
});

test('an erase right after a note was saved ends nothing else', async () => {
  save('a', 'b');
  // Runs before the save's announcements are out; they must still arrive, without an error.
  bed.database.cleanup();
  expect((await news()).map(([name]) => name)).toEqual(['onNoteAdded', 'files']);
});
