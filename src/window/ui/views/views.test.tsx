/*
 * Drives the views through their visible roles and texts while a fake service answers in place of
 * the real one. A test usually sets the settings and answers with serve or serveUploads, renders
 * with show, acts with press or typed keys, and then checks the screen or the recorded calls.
 * Deferred answers hold a job open so that a test can leave the page or change something in mid
 * work. Stores live outside React and outlast a rendered view, which several tests rely on, so
 * what a test leaves in them is reset when it finishes. A few tests call plain functions without
 * rendering.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import type { ProcessUploadResult } from '../../../shared/bridge/audioFiles.ts';
import type { FolderItem, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { VoiceCluster, VoiceDirectory } from '../../../shared/bridge/speakerRecords.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { planWordEdit } from '../../dictionary/dictionaryWords.ts';
import { replaceSnippet } from '../../dictionary/snippetRules.ts';
import { setMeetingRecordingState } from '../../meetings/recording/meetingRecordingState.ts';
import { useNoteStore } from '../../notes/store/index.ts';
import { type ControlPanelView, showView, usePanelStore } from '../../panel/panelNavigation.ts';
import { getSettings, type SettingsFields, useSettingsStore } from '../../settings/index.ts';
import { singleUpload } from '../../upload/singleUpload.ts';
import { addToQueue, chooseQueueFolder, clearQueue, useUploadQueue } from '../../upload/uploadQueue.ts';
import { parseSpeakerCount } from '../../upload/useSpeakerDetection.ts';
import { ToastProvider } from '../kit/toasts/index.ts';
import { useCalendarToasts } from '../panel/useCalendarToasts.tsx';
import { useUploadToasts } from '../panel/useUploadToasts.tsx';
import { DictionaryView } from './dictionary/DictionaryView.tsx';
import { IntegrationsView } from './integrations/IntegrationsView.tsx';
import { MacWhisperPanel } from './integrations/MacWhisperPanel.tsx';
import { UploadAudioView } from './upload/UploadAudioView.tsx';
import { VoicesView } from './voices/VoicesView.tsx';

/**
 * Zero turns off the check with which user-event refuses to click an element whose style has
 * pointer events disabled.
 */
const user = userEvent.setup({ pointerEventsCheck: 0 });
/**
 * Waits until the element appears, so a press can follow directly on a step that is still
 * settling. It fails if two elements match the role and name.
 */
const press = async (name: string | RegExp, role = 'button') =>
  user.click(await screen.findByRole(role, { name }));
const show = (view: ReactNode) => render(<ToastProvider>{view}</ToastProvider>);

/**
 * Sets up settings and service for one test and returns a lookup of calls. The lookup reads the
 * list when it is called, so it also sees calls made after serve has returned.
 */
function serve(answers: Parameters<typeof fakeService>[0], settings: Partial<SettingsFields> = {}) {
  // The second argument replaces the whole state instead of merging, so no setting from an earlier
  // test remains.
  useSettingsStore.setState({ ...useSettingsStore.getInitialState(), ...settings }, true);
  const service = fakeService(answers);
  onTestFinished(service.stop);
  // A call is a pair of member name and value. Asking for deleteTempFile after one such call with
  // /talk gives a list with just that path.
  return (member: string) => service.calls.filter(([name]) => name === member).map(([, value]) => value);
}

const UPLOADED = { success: true, text: 'Hello', note: { id: 1, folder_id: null } as NoteItem };

/**
 * Adds the answers that the upload page needs and settings for a self-hosted server, so a test
 * names only what matters to it.
 */
function serveUploads(
  processUpload: () => Promise<ProcessUploadResult>,
  answers: Parameters<typeof fakeService>[0] = {},
) {
  // The queue and the single upload are module state, which unmounting does not clear. Without
  // these resets the next test would begin with this one's jobs.
  onTestFinished(clearQueue);
  onTestFinished(() => singleUpload.reset());
  // The given answers are spread last, so they replace the defaults of the same name.
  return serve(
    {
      processUpload,
      getFolders: () => [],
      listDiarizationEngines: () => [],
      listWhisperModels: () => ({ success: true, models: [], cache_dir: '' }),
      downloadUrlAudio: () => ({
        success: true,
        tempPath: '/talk',
        title: 'Talk',
        durationSeconds: 1,
        sizeBytes: 9,
      }),
      ...answers,
    },
    {
      uploadUseLocalWhisper: false,
      uploadTranscriptionMode: 'self-hosted',
      remoteTranscriptionUrl: 'http://box',
    },
  );
}

test('a queue goes on while its page is away, and discards what it downloaded', async () => {
  // Both jobs get this one promise, so resolving it once lets the file and then the address
  // finish.
  const first = deferred<ProcessUploadResult>();
  const callsOf = serveUploads(() => first.promise);
  const page = show(<UploadAudioView />);
  // An object is a file on disk and a string is an address that has to be downloaded first.
  act(() => addToQueue([{ name: 'a.mp3', path: '/a.mp3', sizeBytes: 1 }, 'https://audio.example/talk']));
  await press('Transcribe');
  page.unmount();
  first.resolve(UPLOADED);
  // Only the downloaded copy is deleted. The user's own /a.mp3 must not appear here.
  await vi.waitFor(() => expect(callsOf('deleteTempFile')).toEqual(['/talk']));
  show(<UploadAudioView />);
  await screen.findByText('2/2 completed');
});

// The choice has to survive an unmount, so it cannot live in the component.
test('the folder that was chosen for a queue is still chosen after a look elsewhere', async () => {
  serveUploads(() => deferred<ProcessUploadResult>().promise, {
    getFolders: () => [
      { id: 1, name: 'Personal', is_default: 1 } as FolderItem,
      { id: 2, name: 'Book' } as FolderItem,
    ],
  });
  const page = show(<UploadAudioView />);
  act(() => addToQueue(['https://audio.example/one', 'https://audio.example/two']));
  await press('Select folder', 'combobox');
  await press('Book', 'option');
  page.unmount();
  show(<UploadAudioView />);
  const select = await screen.findByRole('combobox', { name: 'Select folder' });
  expect(select.textContent).toContain('Book');
  // The folders have the ids 1 and 2, so 3 stands for one that is gone. The select then falls back
  // to the default folder.
  const deleted = 3;
  act(() => chooseQueueFolder(deleted));
  expect(select.textContent).toContain('Personal');
});

/**
 * The toasts hook stays mounted while the view comes and goes with the active view, so an upload
 * can report its end on another page.
 */
function SmallPanel() {
  useUploadToasts();
  return usePanelStore(({ activeView }) => activeView === 'upload') && <UploadAudioView />;
}

test('one file is heard on while its page is away, and its end is told there', async () => {
  // Each try takes the next answer, the first for the failure and the second for the retry. A
  // further try would hang instead of succeeding by accident.
  const answers = [deferred<ProcessUploadResult>(), deferred<ProcessUploadResult>()];
  const [first, second] = answers;
  serveUploads(() => (answers.shift() ?? deferred<ProcessUploadResult>()).promise, {
    selectAudioFile: () => ({ canceled: false, filePaths: ['/lecture.mp3'] }),
    getFileSize: () => 1,
  });
  // The view changes in a store outside React, so act is needed for the components to follow
  // before the next step.
  const look = (view: ControlPanelView) => act(() => showView(view));
  onTestFinished(() => look('home'));
  look('upload');
  show(<SmallPanel />);
  await press(/^Drop an audio/);
  await press('Transcribe');
  // Leaving and returning in mid transcription has to find the upload still running, with its
  // cancel button.
  look('home');
  look('upload');
  await screen.findByRole('button', { name: 'Cancel transcription' });
  look('home');
  // The failure comes while the home view is active, so its text can only come from a toast. Show
  // then leads back to the page, where the retry is.
  first?.resolve({ success: false, code: 'NO_SPEECH_DETECTED' });
  await screen.findByText('No speech detected in this audio.');
  await press('Show');
  await press('Retry');
  look('home');
  second?.resolve(UPLOADED);
  await screen.findByText('Transcription complete');
  await press('Open Note');
  expect(usePanelStore.getState().activeView).toBe('personal-notes');
  // After its note was opened, the finished upload is gone and the page offers the drop zone
  // again.
  look('upload');
  await screen.findByRole('button', { name: /^Drop an audio/ });
});

// The two rows cover the two ways a file is uploaded: picked and sent alone, or waiting in the
// queue. They differ in the text that announces the end.
test.each([
  ['Transcription complete', () => press(/^Drop an audio/)],
  // As a file waits there after a quit
  ['1/1 completed', async () => act(() => addToQueue([{ name: 'a.mp3', path: '/a.mp3', sizeBytes: 1 }]))],
])('"%s" leads to the note of an upload until somebody has opened that himself', async (told, choose) => {
  const heard = deferred<ProcessUploadResult>();
  act(() => showView('upload'));
  onTestFinished(() => act(() => showView('home')));
  serveUploads(() => heard.promise, {
    selectAudioFile: () => ({ canceled: false, filePaths: ['/lecture.mp3'] }),
    getFileSize: () => 1,
  });
  show(<SmallPanel />);
  await choose();
  await press('Transcribe');
  // The page is left and the active note cleared in one step, so the end is told as a toast and no
  // note counts as opened yet.
  act(() => {
    showView('home');
    useNoteStore.setState({ activeNoteId: null });
  });
  heard.resolve(UPLOADED);
  await screen.findByText(told);
  // Opens the note without touching the toast, which then has to vanish by itself since it has
  // nothing left to lead to.
  act(() => useNoteStore.setState({ activeNoteId: UPLOADED.note.id }));
  await vi.waitFor(() => expect(screen.queryByText(told)).toBeNull());
});

test('a retry uploads the downloaded file again, which goes only once it is a note', async () => {
  // Taken from the end, so the tries see no speech first, then the server error, then the message
  // about length. Once the list is empty, the next try succeeds.
  const answers = [
    { success: false, error: 'Groq API Error: 400 {"error":{"message":"Too long"}}' },
    { success: false, code: 'SERVER_ERROR', error: 'Server error 502: <html>' },
    { success: false, code: 'NO_SPEECH_DETECTED' },
  ];
  const callsOf = serveUploads(async () => answers.pop() ?? UPLOADED);
  show(<UploadAudioView />);
  await user.type(screen.getByRole('textbox'), 'https://audio.example/talk{Enter}');
  await press('Transcribe');
  await screen.findByText('No speech detected in this audio.');
  await press('Retry');
  // The raw answer of the server, with its HTML, is replaced by a sentence for the user.
  await screen.findByText(/^Your transcription provider has a problem on its side/);
  await press('Retry');
  // The message is taken out of the JSON inside the error text, without the status before it.
  await screen.findByText('Too long');
  // Three tries have failed by now and the downloaded file is still kept for the next.
  expect(callsOf('deleteTempFile')).toEqual([]);
  await press('Retry');
  await screen.findByText('Transcription complete');
  // Four tries shared one download, and the file was deleted once, after the success.
  expect([callsOf('downloadUrlAudio').length, callsOf('deleteTempFile')]).toEqual([1, ['/talk']]);
});

test('a file that waits for a free computer says so', async () => {
  // The recording state is shared by the whole module, so it must be switched back for the tests
  // that follow.
  onTestFinished(() => setMeetingRecordingState({ isRecording: false }));
  // The answer never comes and no progress is reported, so the job stays at zero percent, which is
  // what the waiting text depends on.
  serveUploads(() => deferred<ProcessUploadResult>().promise);
  show(<UploadAudioView />);
  act(() => addToQueue([{ name: 'a.mp3', path: '/a.mp3', sizeBytes: 1 }]));
  await press('Transcribe');
  await screen.findByText('Waits until another transcript is done');
  // The job is already known to wait, so starting a recording changes only the reason that is
  // shown.
  act(() => setMeetingRecordingState({ isRecording: true }));
  await screen.findByText('Waits until your recording ends');
});

test('an address that failed can be corrected, or tried again in the queue', async () => {
  // Every download fails here, so the working processUpload is never reached.
  const callsOf = serveUploads(async () => UPLOADED, {
    downloadUrlAudio: () => ({ success: false, code: 'DOWNLOAD_FAILED', error: 'No' }),
  });
  show(<UploadAudioView />);
  await user.type(screen.getByRole('textbox'), 'https://audio.exampel/talk{Enter}');
  // Starting over keeps the address in the field, so a typing mistake can be corrected without
  // entering it all again.
  await press('Start Over');
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('https://audio.exampel/talk');
  act(() => addToQueue(['https://audio.example/other']));
  // Reads the ids anew at each call, so the ids before and after the retry can be compared.
  const jobs = () => useUploadQueue.getState().queue.map(({ id }) => id);
  const given = jobs();
  await press('Transcribe');
  // The retried item gets a new id and waits in the queue. As the run has ended, Transcribe has to
  // be pressed once more.
  await press('Retry');
  // The service may still hold the old one
  expect(jobs()).not.toEqual(given);
  await press('Transcribe');
  // One download for the single address, one for the first run of the queue and one after the
  // retry.
  await vi.waitFor(() => expect(callsOf('downloadUrlAudio').length).toBe(3));
});

test('a file that is picked while another is under way waits its turn', async () => {
  // Keeps the file dialog open while another upload is started behind it.
  const picked = deferred<{ canceled: boolean; filePaths: string[] }>();
  const callsOf = serveUploads(() => deferred<ProcessUploadResult>().promise, {
    selectAudioFile: () => picked.promise,
    getFileSize: () => 1,
  });
  show(<UploadAudioView />);
  const dropZone = await screen.findByRole('button', { name: /^Drop an audio/ });
  // The button that was clicked first may have been elsewhere
  fireEvent.click(dropZone, { detail: 2 });
  // A detail of 2 marks the second click of a double click, which must not open the dialog.
  expect(callsOf('selectAudioFile')).toEqual([]);
  await user.click(dropZone);
  await user.type(screen.getByRole('textbox'), 'https://audio.example/talk{Enter}');
  await press('Transcribe');
  // The dialog answers only now, with an upload already under way. The picked file has to appear
  // beside it rather than take its place.
  picked.resolve({ canceled: false, filePaths: ['/b.mp3'] });
  await screen.findByText('b.mp3');
  await screen.findByText('Talk');
  // The first upload was not cancelled to make room.
  expect(callsOf('cancelUploadTranscription')).toEqual([]);
});

test('a count of speakers is whole and within bounds', () => {
  // Empty text and letters give null, 1 is raised to 2, 2.5 is rounded up to 3, and 12 is lowered
  // to 8.
  expect(['', 'x', '1', '2.5', '12'].map(parseSpeakerCount)).toEqual([null, null, 2, 3, 8]);
});

test.each([
  ['ADA', ['ADA'], undefined],
  ['Ada, Countess', ['Ada, Countess'], undefined],
  ['bert', [], undefined],
  ['A\tda', [], 'control'],
  ['a'.repeat(101), [], 'tooLong'],
])('a word that is edited to %j is replaced by %j', (edited, terms, reason) => {
  // The words are Ada and Bert, and Ada is edited. A change of case is kept, a comma does not
  // split the word as it does when adding, and bert adds nothing because Bert is already there. A
  // tab or 101 characters give no term but a reason.
  const plan = planWordEdit(['Ada', 'Bert'], 'Ada', edited);
  expect([plan.terms, plan.invalid[0]?.reason]).toEqual([terms, reason]);
});

test('words and a snippet are added by keys', async () => {
  serve({}, { customDictionary: [], snippets: [] });
  show(<DictionaryView />);
  // The comma separates two words here, and Enter adds both.
  await user.type(screen.getByRole('textbox'), 'Ada, Bert{Enter}');
  await press('Snippets', 'tab');
  // Found while the tab has a single text box, as getByRole fails on more than one. The reference
  // is kept for going back to the trigger later.
  const trigger = screen.getByRole('textbox');
  // Enter moves on to the replacement, but typing into the trigger again goes back and appends,
  // giving " cal " in the end. The spaces around it are trimmed when it is saved.
  await user.type(trigger, ' ca{Enter}');
  await user.type(trigger, 'l {Enter}'); // Corrected before anything else
  // These keys go to whichever element has the focus, so this also checks that Enter has moved it
  // to the replacement. Control with Enter saves.
  await user.keyboard('My calendar{Control>}{Enter}{/Control}');
  expect(getSettings()).toMatchObject({
    customDictionary: ['Ada', 'Bert'],
    snippets: [{ trigger: 'cal', replacement: 'My calendar' }],
  });
});

test('an unfinished snippet takes none of the keys that lead to its tab, and is written on at its end', async () => {
  serve({}, { snippets: [] });
  show(<DictionaryView />);
  const tab = await screen.findByRole('tab', { name: 'Snippets' });
  await press('Snippets', 'tab');
  await user.type(screen.getByPlaceholderText(/^Add a trigger/), 'cal{Enter}My calendar');
  await user.click(screen.getByRole('tab', { name: 'Dictionary' }));
  // The arrow moves from the Dictionary tab to Snippets. The draft comes back into view, but the
  // focus must stay on the tab, or the next arrow key would land in the text.
  await user.keyboard('{ArrowRight}');
  await screen.findByDisplayValue('My calendar');
  expect(document.activeElement).toBe(tab);
  // The new text has to land behind the old one, neither before it nor in its place.
  await user.keyboard('{Tab}{Enter}: a.example');
  screen.getByDisplayValue('My calendar: a.example');
  await press('Cancel');
});

test('a removed snippet is back in its place after "Undo"', async () => {
  const snippets = ['cal', 'sig', 'terms'].map((trigger) => ({ trigger, replacement: 'text' }));
  serve({}, { snippets });
  // Else none of the list is in sight
  const height = vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(500);
  // The spy sits on the prototype and so affects every element, which is why it has to be taken
  // off again.
  onTestFinished(() => height.mockRestore());
  show(<DictionaryView />);
  await press('Snippets', 'tab');
  await press('Remove sig');
  // The middle one of three is removed, so an undo that merely appended it would give the wrong
  // order below.
  expect(getSettings().snippets).toEqual([snippets[0], snippets[2]]);
  await press('Undo');
  expect(getSettings().snippets).toEqual(snippets);
});

// The edited snippet is found by its old trigger. In the first case cal is at the start and Cal
// takes that place. In the second it is gone from the list, so the edit is added at the end
// instead of being lost.
test('an edited snippet is kept in its place, also when another window has removed it', () => {
  const snippet = (trigger: string) => ({ trigger, replacement: 'text' });
  const [cal, sig, edited] = [snippet('cal'), snippet('sig'), snippet('Cal')];
  expect(replaceSnippet([cal, sig], 'cal', edited)).toEqual([edited, sig]);
  expect(replaceSnippet([sig], 'cal', edited)).toEqual([sig, edited]);
});

/**
 * Builds a voice heard in two notes for nine seconds each, which is where the meeting count of 2
 * and the 18 seconds come from.
 */
const voice = (id: string, prefill: VoiceCluster['prefill'] = null): VoiceCluster => ({
  id,
  members: [1, 2].map((noteId) => ({
    noteId,
    speakerId: id,
    noteTitle: '',
    date: null,
    talkSeconds: 9,
    clip: null,
  })),
  meetingCount: 2,
  talkSeconds: 18,
  firstDate: null,
  lastDate: null,
  samples: [],
  cohesion: null,
  lowCohesion: false,
  anchor: null,
  candidates: { invitees: [], profile: null, macWhisper: [] },
  prefill,
});

test('a voice is named by keys, the next takes the focus, and an undo brings the first back', async () => {
  const suggested = { name: 'Bo', email: null, profileId: null, source: 'invitee' } as const;
  const clusters = [voice('a'), voice('b', suggested)];
  // The answer to a naming leaves out the first voice, so b is the next in line. The undo finds
  // its way back by the applyId.
  const named = {
    applyId: 7,
    profileId: 1,
    mapped: 2,
    notes: 2,
    splitId: null,
    leftOver: null,
    clusters: clusters.slice(1),
  };
  const callsOf = serve({
    getSpeakerProfiles: () => [],
    voiceDirectoryBuild: () => ({ success: true, directory: { clusters } as VoiceDirectory }),
    voiceDirectoryApply: () => ({ success: true, ...named }),
    voiceDirectoryUndo: () => ({ success: true, clusters }),
  });
  show(<VoicesView />);
  // The directory is built asynchronously, and the keys below depend on the focus having reached
  // the section first.
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('SECTION'));
  await user.keyboard('{Tab}Ann{Enter}');
  await screen.findByText('1 of 2 named');
  // The next voice takes the focus, so naming can go on without the mouse.
  expect(document.activeElement?.parentElement?.dataset.clusterId).toBe('b');
  // Voice b comes with the suggested name Bo. An Enter straight after the first naming must not
  // accept it, so the number of calls stays at one.
  await user.keyboard('{Enter}');
  expect(callsOf('voiceDirectoryApply')).toHaveLength(1);
  await press('Undo');
  await screen.findByText('0 of 2 named');
  // The undo names the very change it takes back, by the id 7 from the answer above.
  expect(callsOf('voiceDirectoryUndo')).toEqual([{ kind: 'apply', id: 7 }]);
  await user.type(screen.getAllByLabelText('Name')[0] as HTMLElement, 'Ada{Enter}');
  // Two namings in all, both typed. Bo was never sent.
  expect(callsOf('voiceDirectoryApply')).toMatchObject([{ name: 'Ann' }, { name: 'Ada' }]);
});

test('a calendar that could not be disconnected stays, and one without a client id names the variable', async () => {
  const gcalAccounts = [{ email: 'ada@example.org' }];
  serve(
    {
      // Both services refuse: one fails to disconnect, and the other has no client id to start a
      // sign-in with.
      gcalDisconnect: () => ({ success: false, error: 'The disk is full' }),
      mcalStartOAuth: () => ({ success: false, code: 'CLIENT_ID_MISSING' }),
    },
    { gcalAccounts },
  );
  show(<IntegrationsView />);
  // One press after the other, each waiting for its button. Disconnect has to be pressed twice.
  for (const name of ['Manage', 'Disconnect', 'Disconnect']) await press(name);
  await screen.findByText('The disk is full');
  // The account may leave the settings only once the service has confirmed it, so after a failure
  // it is still there.
  expect(getSettings().gcalAccounts).toEqual(gcalAccounts);
  await press('Connect Microsoft Calendar');
  await screen.findByText(/MICROSOFT_CALENDAR_CLIENT_ID/);
});

test('a sign-in whose page was closed can be begun once more', async () => {
  // Two sign-ins overlap, and each is settled by hand so that the older one can end while the
  // newer is open.
  const [closed, second] = [deferred<object>(), deferred<object>()];
  const pages = [closed, second];
  const callsOf = serve({
    // Failure is the default, and the settled value is spread over it. The first answer brings
    // only an error and stays a failure, while the second overrides success with true.
    gcalStartOAuth: async () => ({ success: false, ...(await pages.shift()?.promise) }),
  });
  show(<IntegrationsView />);
  await press('Connect Google Calendar');
  await press('Open it again');
  expect(callsOf('gcalStartOAuth')).toHaveLength(2);
  // The late failure of the abandoned sign-in must not end the new one, so the page goes on asking
  // the user to finish.
  await act(async () => closed.resolve({ error: 'OAuth flow timed out' }));
  await screen.findByText(/Finish signing in/);
  await act(async () => second.resolve({ success: true, email: 'ada@example.org' }));
  await screen.findByText('Connected');
  expect(screen.queryByText(/Finish signing in/)).toBeNull();
});

/**
 * The toasts and the view are mounted together, so an ended sign-in can be seen in both.
 */
function PanelOfCalendars() {
  useCalendarToasts();
  return <IntegrationsView />;
}

test('an ended sign-in is told once, and its row offers a new one', async () => {
  const email = 'ada@example.org';
  const callsOf = serve(
    { gcalStartOAuth: () => ({ success: true, email }) },
    { gcalAccounts: [{ email, hasEnded: true }] },
  );
  // Local storage outlasts an unmount, so what this test leaves there would otherwise reach the
  // next one.
  onTestFinished(() => localStorage.clear());
  const page = show(<PanelOfCalendars />);
  // Two matches on the first mount: the toast and the row of the account.
  expect(await screen.findAllByText(/^Your sign-in to .*ada@example.org.* has ended$/)).toHaveLength(2);
  page.unmount();
  show(<PanelOfCalendars />);
  await press('Sign in again');
  expect(callsOf('gcalStartOAuth')).toHaveLength(1);
  await screen.findByText('Connected');
  // The new sign-in takes the message away, so neither the row nor a toast still shows it.
  expect(screen.queryByText(/^Your sign-in to/)).toBeNull();
});

test('an import that finds its library gone ends without a last push', async () => {
  // One recording to import is what gives the panel something to start.
  const counts = { meetings: 1, meetingsWithBothTracks: 1, meetingsMissingAudio: 0, voiceMemos: 0, files: 0 };
  serve({
    macWhisperScan: () => ({ installed: true, counts: { ...counts, toImport: 1 } }),
    // The library was there for the scan but is gone for the import. No push event follows, so the
    // panel has to take the end from this returned result, or it would go on showing an import
    // that runs.
    macWhisperImport: () => ({
      success: false,
      reason: 'not-installed',
      imported: 0,
      skipped: [],
      failed: [],
    }),
  });
  show(<MacWhisperPanel />);
  await press('Import');
  await press('Start import');
  await screen.findByText('Import failed');
});
