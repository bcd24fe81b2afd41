/*
 * Runs the whole controller against a fake service and the real stores, and checks what the user
 * gets to see. Each test starts with note 1 being recorded, then changes store state or calls a
 * store function and reads the toasts, the pill or the dialogs from the page. The stores are
 * module-wide, so the recording state is reset before each test and open questions are answered
 * within the test that asked them.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { madeNote } from '../../../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import {
  type MeetingRecordingState,
  useMeetingRecordingStore,
} from '../../../meetings/recording/meetingRecordingState.ts';
import { answerRecordingSwitch, askToSwitchRecording } from '../../../meetings/recording/recordingSwitch.ts';
import { requestConsentConfirmation, showConsentCard } from '../../../notes/consentHelperStore.ts';
import { useNoteStore } from '../../../notes/store/index.ts';
import { usePanelStore } from '../../../panel/panelNavigation.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { MeetingRecordingController } from './MeetingRecordingController.tsx';

let service: ReturnType<typeof fakeService>;

/**
 * Wrapped in act, so that renders and effects have run before the next line looks at the page.
 */
const change = (state: Partial<MeetingRecordingState>) => act(() => useMeetingRecordingStore.setState(state));
/**
 * A toast on its way out is still in the document with data-exiting, and is counted as gone.
 */
const toasts = () =>
  [...document.querySelectorAll('.toast-slot:not([data-exiting])')].map(({ textContent }) => textContent);
/**
 * The titles go into the pattern unescaped, which is what lets a row below use `.*`. Only the
 * start has to match, as the text of a toast goes on after its title.
 */
const beginning = (...titles: string[]) => titles.map((title) => expect.stringMatching(`^${title}`));

// The initial state is spread in first, so nothing a former test set remains. All this comes
// before the render, so the controller mounts into a recording that already runs.
beforeEach(() => {
  service = fakeService({ getNote: () => null });
  const recording = { isRecording: true, recordingNoteId: 1, recordingNoteTitle: 'A title of 21 letters' };
  useMeetingRecordingStore.setState({ ...useMeetingRecordingStore.getInitialState(), ...recording });
  render(<MeetingRecordingController />, { wrapper: ToastProvider });
});
afterEach(() => {
  service.stop();
  vi.restoreAllMocks();
});

// Each row has a name, the changes in their order, and the toasts that are left at the end. An
// empty list therefore also covers a notice that came and was taken back, as with the stopped
// microphone once the recording ends.
test.each<[string, Partial<MeetingRecordingState>[], string[]]>([
  [
    'a silence that is reported twice',
    [{ systemAudioSilentWarning: true }, { systemAudioSilentWarning: true }],
    ['No meeting audio'],
  ],
  [
    'a microphone that comes back at the second try',
    (['unavailable', 'reconnecting', 'unavailable', 'active', 'active'] as const).map((micCaptureStatus) => ({
      micCaptureStatus,
    })),
    ['Microphone restored'],
  ],
  [
    'a microphone that is away, for as long as it is',
    [{ micCaptureStatus: 'unavailable' }, { micCaptureStatus: 'reconnecting' }],
    ['Microphone disconnected'],
  ],
  ['a microphone that has stopped', [{ micStopped: true }], ['Microphone stopped']],
  ['a stopped microphone after the end', [{ micStopped: true }, { isRecording: false }], []],
  [
    'lines that are missing, for as long as they are',
    [{ linesMissing: { reason: 'no-connection' } }, { linesMissing: { reason: 'no-connection' } }],
    ['No connection'],
  ],
  [
    'no lines that are missing no more',
    [{ linesMissing: { reason: 'no-model' } }, { linesMissing: null }],
    [],
  ],
  [
    'an error that comes again, in one notice',
    [{ error: 'microphoneOnly', errorNonce: 1 }, { errorNonce: 2 }],
    ['Recording.*microphone only'],
  ],
])('tells of %s', (_what, changes, told) => {
  // One act for each change, because the steps between matter: merged into one, a microphone that
  // went and came back would look as if it had been active throughout.
  for (const state of changes) change(state);
  expect(toasts()).toEqual(beginning(...told));
});

// The focus event does not alter what document.hasFocus returns, so the mock is switched before
// the event is fired. The second focus shows that the notice is not told again.
test('an interruption waits until the user looks, is told once, and goes when the sound is back', () => {
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  change({
    systemAudioInterrupted: { recovering: false, reason: 'gone_quiet' },
    systemAudioInterruptedNonce: 1,
  });
  expect(toasts()).toEqual([]);
  hasFocus.mockReturnValue(true);
  fireEvent.focus(window);
  fireEvent.focus(window);
  expect(toasts()).toEqual(beginning('Meeting audio has gone quiet'));
  change({ systemAudioInterrupted: null });
  expect(toasts()).toEqual([]);
});

test('the pill leads back to the note, and is gone there', () => {
  const pill = screen.getByRole('button', { name: /Return to recording$/ });
  // 21 characters are one over the limit, so 19 and the ellipsis remain.
  expect(pill.textContent).toBe('A title of 21 lette…');
  fireEvent.click(pill);
  // The button has left the document because the click opened the very note the pill stands for.
  expect([usePanelStore.getState().activeView, pill.isConnected]).toEqual(['personal-notes', false]);
});

// Note 1 is loaded under a newer title, which wins over the 'New meeting' passed in. Note 2 is not
// loaded, so the title from the request is used. The promise stays open until the answer in the
// last line.
test('whoever records another note is asked by the names that both have by now', () => {
  act(() => {
    useNoteStore.setState({ activeNote: madeNote({ id: 1, title: 'Leeds kick-off' }) });
    const running = { noteId: 1, noteTitle: 'New meeting' };
    void askToSwitchRecording({ running, next: { noteId: 2, noteTitle: 'Hamburg' } });
  });
  screen.getByText('“Leeds kick-off” is still being recorded. End it, and “Hamburg” begins.');
  act(() => answerRecordingSwitch(false));
});

// The card is drawn only during a recording, so stopping would hide it in any case. Starting again
// shows that it has really left the store.
test('the consent card goes with its recording', () => {
  act(() => showConsentCard({ noteId: 1, message: 'I am recording.', autoCopy: false }));
  screen.getByText('I am recording.');
  change({ isRecording: false });
  change({ isRecording: true });
  expect(screen.queryByText('I am recording.')).toBeNull();
});

test.each([
  ['I’ve told everyone this call is recorded', true],
  ['Don’t record', false],
  ['Close', false],
])("a team's question is answered by %s with %s", async (name, isConfirmed) => {
  // Not awaited here, since the promise settles only with the click below and the test would hang.
  const answer = requestConsentConfirmation({ noteId: 1, message: 'I am recording.', orgName: 'Harbour' });
  await screen.findByText(/^Harbour asks you/);
  fireEvent.click(screen.getByRole('button', { name }));
  expect(await answer).toBe(isConfirmed);
});
