import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FolderItem } from '../../shared/bridge/noteRecords.ts';
import { madeNote } from '../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { useMeetingRecordingStore } from '../meetings/recording/meetingRecordingState.ts';
import { newNote, showView } from '../panel/panelNavigation.ts';
import { createNote } from './createNote.ts';
import { getNoteState, type NoteState, setNoteState, UNSAVED_NOTE_ID } from './store/index.ts';
import { offerText } from './typedAhead.ts';

const [PERSONAL, MEETINGS, TRIPS] = [1, 2, 3];
const folders = [
  { id: MEETINGS, name: 'Meetings', is_default: 1 },
  { id: TRIPS, name: 'Trips', is_default: 0 },
] as FolderItem[];

let noteId = 100;
let isDiskFull = false;
const service = fakeService({
  writeNewNote({ identity: client_note_id, title, content, folderId }) {
    if (isDiskFull) throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
    const folder_id = folderId ?? PERSONAL;
    return { success: true, note: madeNote({ id: ++noteId, client_note_id, title, content, folder_id }) };
  },
  getNotesPage: () => ({ items: [], total: 0, nextCursor: null }),
});

const shownAtFirst = getNoteState();
beforeEach(() => {
  useMeetingRecordingStore.setState({ isRecording: true });
  setNoteState({ ...shownAtFirst, folders }, true);
});

const inFolder = (folderId: number) => ({ activeContext: { spaceId: 1, folderId } });

test.each<[string, Partial<NoteState>, number]>([
  ['nowhere yet', {}, PERSONAL],
  ['in a folder', inFolder(TRIPS), TRIPS],
  ['in the folder of meetings', inFolder(MEETINGS), PERSONAL],
  ['in a list of notes from all folders', { ...inFolder(TRIPS), activeView: 'notes' }, PERSONAL],
  [
    'in a note that the list has opened',
    { activeNoteId: 7, activeNote: madeNote({ id: 7, folder_id: TRIPS }), activeView: 'notes' },
    TRIPS,
  ],
])('a new note that is made %s', async (_where, state, folderId) => {
  setNoteState(state);
  await createNote();
  expect(getNoteState().activeContext).toEqual({ spaceId: 1, folderId });
});

test('what is typed before the text of a new note stands goes into it, and the focus too', async () => {
  showView('home');
  setNoteState(inFolder(TRIPS));
  const made = newNote();
  const field = document.activeElement as HTMLTextAreaElement;
  field.value = 'Milk\n';
  await made;
  const take = vi.fn();
  const awaitWords = vi.fn();
  offerText({ noteId: noteId - 1, take, awaitWords });
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/html', '<b>bread</b>');
  field.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  offerText({ noteId, take, awaitWords });
  const [typed, hasFocus] = take.mock.lastCall ?? [];
  const written = typed.map((piece: string | DataTransfer) =>
    typeof piece === 'string' ? piece : piece.getData('text/html'),
  );
  expect([written, hasFocus, field.isConnected]).toEqual([['Milk\n', '<b>bread</b>', ''], true, false]);
  expect(getNoteState().activeContext?.folderId).toBe(PERSONAL);
});

test('what is pasted beside a text goes there by a key, not by a middle click, and only once where it can take no focus', () => {
  const awaitWords = vi.fn();
  onTestFinished(offerText({ noteId, take: vi.fn(), awaitWords }));
  const press = (event: Event) => {
    document.body.dispatchEvent(event);
    const paste = { clipboardData: new DataTransfer(), bubbles: true };
    document.body.dispatchEvent(new ClipboardEvent('paste', paste));
  };
  press(new MouseEvent('mouseup', { button: 1, bubbles: true }));
  expect(awaitWords).not.toHaveBeenCalled();
  press(new KeyboardEvent('keydown', { key: 'v', ctrlKey: true, bubbles: true }));
  expect(awaitWords).toHaveBeenCalledOnce();
});

test('a menu that fades away takes no key that is meant for the new note', async () => {
  const made = createNote();
  document.body.insertAdjacentHTML(
    'beforeend',
    '<div role="menu" data-state="closed"><a href="#">Note</a></div>',
  );
  const row = document.querySelector('a');
  row?.focus();
  row?.dispatchEvent(new KeyboardEvent('keydown', { key: 'M', bubbles: true }));
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
  await made;
});

test('a new note that a full disk refuses can be written, and is stored with its text once there is room', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  isDiskFull = true;
  await createNote();
  const { editUnsavedNote } = await import('./unsavedNote.ts');
  await vi.waitUntil(() => getNoteState().activeNoteId === UNSAVED_NOTE_ID);
  editUnsavedNote({ content: 'First words' });
  await vi.advanceTimersByTimeAsync(7000);
  editUnsavedNote({ content: 'First words of the day' });
  isDiskFull = false;
  await vi.advanceTimersByTimeAsync(3000);
  const [, sent] = service.calls.findLast(([member]) => member === 'writeNewNote') ?? [];
  expect([sent, getNoteState().activeNoteId]).toMatchObject([{ content: 'First words of the day' }, noteId]);
  vi.useRealTimers();
});
