/*
 * Exercises the control panel from outside: error screens, notices, navigation requested before
 * the page was there, the search, the sidebar and the title bar drag. Many tests start a fake
 * service with canned answers, act through DOM events, store functions or pushes, and then read
 * the stores or the calls that the fake recorded. The panel store is module state that outlives a
 * test, so tests set the values they depend on before they start. The followers under test return
 * a function that ends them, and a test has to call it.
 */
import { act, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { PendingMeetingNote } from '../../../shared/bridge/meetingRecords.ts';
import type { FolderItem, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import { toNoteListItem } from '../../../shared/notes/notePaging.ts';
import { madeNote } from '../../../shared/notes/testing/madeNote.ts';
import { PAGE_RETURNING } from '../../../shared/windows/pageEnding.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import {
  getMeetingRecordingState,
  setMeetingRecordingState,
} from '../../meetings/recording/meetingRecordingState.ts';
import { getNoteState, setActiveNoteId } from '../../notes/store/index.ts';
import { dropTyping } from '../../notes/typedAhead.ts';
import { followNavigationRequests } from '../../panel/navigationRequests.ts';
import {
  openNote,
  openSettings,
  setCommandSearchOpen,
  showView,
  usePanelStore,
} from '../../panel/panelNavigation.ts';
import { returnToPlace } from '../../panel/returnToPlace.ts';
import { followTitleBarDrag } from '../../panel/titleBarDrag.ts';
import { useSidebarCollapse } from '../../panel/useSidebarCollapse.ts';
import { useSettingsStore } from '../../settings/index.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { lazyPart } from '../kit/lazyPart.tsx';
import { ToastProvider } from '../kit/toasts/index.ts';
import { ControlPanel } from './ControlPanel.tsx';
import { PanelNotices } from './PanelNotices.tsx';
import { CommandSearch } from './search/CommandSearch.tsx';
import { PANEL_VIEWS } from './views.ts';

/**
 * Shared with the cleanup and with asked(). It is not cleared between tests, so after a test
 * without a service the previous one is stopped once more.
 */
let service: ReturnType<typeof fakeService> | undefined;
afterEach(() => {
  service?.stop();
  vi.useRealTimers();
});

/**
 * A recorded call is an array with the member's name first and its arguments behind it, so a query
 * stands at position 1.
 */
const asked = (name: string) => service?.calls.filter(([member]) => member === name) ?? [];
const emptyPage = () => ({ items: [], nextCursor: null, total: 0 });

test('a view whose code cannot be loaded shows the error screen', async () => {
  // The loader rejects at once, so the boundary gets the loader's own error and shows its message.
  const View = lazyPart<'View', object>(() => Promise.reject(new Error('The file is gone')), 'View');
  render(
    <ErrorBoundary>
      <View />
    </ErrorBoundary>,
    { onCaughtError: () => undefined },
  );
  await screen.findByText('The file is gone');
  expect(screen.getByRole('button').textContent).toBe('Reload');
});

test('whoever has a damaged database learns where it lies, and that he first has to quit', () => {
  service = fakeService();
  render(
    <ToastProvider>
      <PanelNotices />
    </ToastProvider>,
  );
  const databasePath = '/home/ada/transcriptions.db';
  // Pushed after rendering, because the notice has to react to an event and not to a value read at
  // the start. The act wrapper lets React draw it before the synchronous query below.
  act(() => service?.push('onStorageTrouble', { trouble: 'damaged', databasePath }));
  screen.getByText(/Quit Orvane first\. Then move \/home\/ada\/transcriptions\.db away/);
});

test('a view that throws leaves the way to the others open', async () => {
  service = fakeService({ getNotesPage: emptyPage });
  // The wider type allows a function that throws to be put in place of the real page, in the same
  // table that the panel reads.
  const voices: { page: unknown } = PANEL_VIEWS.voices;
  voices.page = () => {
    throw new Error('Torn');
  };
  // Chosen before rendering, so the very first drawing of the panel already throws. The navigation
  // has to survive that for the click below to find its button.
  showView('voices');
  render(<ControlPanel />, { onCaughtError: () => undefined });
  screen.getByText('Torn');
  fireEvent.click(screen.getByRole('button', { name: 'Integrations' }));
  expect(screen.queryByText('Torn')).toBeNull();
});

test.each([
  ['hotkey', 1],
  ['calendar-join', 0],
] as const)(
  'a meeting that was started by %s before the page was there opens, and docks %i times',
  async (trigger, docks) => {
    // Both rows run with the same layout setting, so it is the trigger alone that decides about
    // docking: the hotkey gives one snapToMeetingMode call, calendar-join none.
    useSettingsStore.setState({ meetingHotkeyLayoutMode: 'side-panel' });
    usePanelStore.setState({ meetingRecordingRequest: null });
    service = fakeService({
      getPendingMeetingNoteNavigation: () => ({ noteId: 4, folderId: 2, trigger }) as PendingMeetingNote,
      getNote: (id) => madeNote({ id }),
      getNotesPage: emptyPage,
    });
    // Nothing is pushed in this test: the follower has to ask for the waiting note by itself when
    // it starts.
    const stop = followNavigationRequests();
    await vi.waitUntil(() => asked('getNotesPage').length > 0);
    stop();
    expect(usePanelStore.getState()).toMatchObject({
      activeView: 'personal-notes',
      meetingRecordingRequest: { noteId: 4 },
    });
    expect(asked('snapToMeetingMode')).toHaveLength(docks);
    // What is typed at once waits for its text
    expect(screen.queryByRole('textbox')).toBeNull();
    // No text field exists before this key. The first letter has to bring one up that holds the
    // focus, so that typing is kept until the note's own text is there.
    fireEvent.keyDown(document.body, { key: 'M' });
    expect(document.activeElement).toBe(screen.getByRole('textbox'));
    dropTyping();
  },
);

// Each row gives what the person does after typing one letter in the chat, and where that leads.
// Someone still typing keeps his view while the recording starts for note 4; the other two are
// taken to the note.
test.each([
  ['types on stays where he is', () => undefined, { view: 'chat', recorded: 4 }],
  [
    'goes to its card with the pointer sees its note',
    () => fireEvent.mouseLeave(document.documentElement),
    { view: 'personal-notes', asked: 4 },
  ],
  [
    'has left the field sees its note',
    (field: HTMLElement) => field.blur(),
    { view: 'personal-notes', asked: 4 },
  ],
])('when a meeting begins, who %s', async (_what, act, expected) => {
  const pending: PendingMeetingNote[] = [];
  service = fakeService({
    // Taking the note out hands it over once; a second question gets null. The list is still empty
    // when the follower starts, so only the push further down can lead to the note.
    getPendingMeetingNoteNavigation: () => pending.pop() ?? null,
    getPendingNoteNavigation: () => null,
    getPendingSettings: () => null,
    getNote: (id) => madeNote({ id }),
    getNotesPage: emptyPage,
  });
  setMeetingRecordingState({ recordingNoteId: null });
  usePanelStore.setState({ meetingRecordingRequest: null });
  showView('chat');
  const stop = followNavigationRequests();
  const field = document.body.appendChild(document.createElement('textarea'));
  onTestFinished(() => {
    stop();
    field.remove();
  });
  field.focus();
  // Focus alone is not the case under test: the key makes this somebody who is in the middle of
  // typing.
  fireEvent.keyDown(field, { key: 'a' });
  act(field);
  pending.push({ noteId: 4, folderId: null, event: {}, trigger: 'calendar-join' });
  // The push carries no note. It only tells the follower to ask, so the note has to be in the list
  // before.
  service.push('onMeetingNoteNavigationPending');
  // Values that are not there become undefined, which toEqual treats like a missing key. The first
  // row thereby also proves that no note was asked for, and the others that no recording was set.
  // A null would fail the comparison.
  const found = () => ({
    view: usePanelStore.getState().activeView,
    asked: usePanelStore.getState().meetingRecordingRequest?.noteId,
    recorded: getMeetingRecordingState().recordingNoteId ?? undefined,
  });
  await vi.waitFor(() => expect(found()).toEqual(expected));
});

test('settings that were asked for before the page was there open at their place', async () => {
  service = fakeService({ getPendingSettings: () => ({ section: 'dictationAgent' }) });
  const stop = followNavigationRequests();
  await vi.waitUntil(() => usePanelStore.getState().settingsOpen);
  stop();
  expect(usePanelStore.getState().settingsSection).toBe('dictationAgent');
});

test('the page of the next version begins once where this one was', () => {
  service = fakeService({ getNote: (id) => madeNote({ id }), getNotesPage: emptyPage });
  const end = returnToPlace();
  openNote(7);
  dispatchEvent(new Event(PAGE_RETURNING));
  end();
  // Plays a fresh page: the state is emptied first, then the place is restored and the follower
  // ended at once.
  const begin = () => {
    setActiveNoteId(null);
    showView('home');
    returnToPlace()();
    return [usePanelStore.getState().activeView, getNoteState().activeNoteId];
  };
  // The first start takes the remembered note 7 and uses it up, so the second stays at home with
  // no note.
  expect([begin(), begin()]).toEqual([
    ['personal-notes', 7],
    ['home', null],
  ]);
});

test('the search waits for a pause in the typing, and an early Enter for its answer, which no settings hide', async () => {
  service = fakeService({
    getSpaces: () => [{ id: 1, kind: 'private' } as SpaceItem],
    getFolders: () => [{ id: 1, name: 'Trips', space_id: 1 } as FolderItem],
    getNotes: () => [],
    getNotesPage: emptyPage,
    getNote: (id) => madeNote({ id }),
    getTranscriptions: () => [],
    searchTranscriptions: () => [],
    getAgentConversationsWithPreview: () => [],
    semanticSearchConversations: () => [],
    getLabels: () => [],
    // The expected line drops the heading and bold marks and turns the escaped asterisk into a
    // plain one, while the signs inside C# and a_b stay.
    searchNoteList: () => [
      toNoteListItem(madeNote({ id: 9, content: '## A **tent** for 3 \\* 4 in C# or a_b' })),
    ],
  });
  // Settings are open beneath the search, so that the end of the test can show that going to a
  // note closes them too.
  openSettings();
  setCommandSearchOpen(true);
  render(<CommandSearch />);
  const type = (value: string) => fireEvent.change(screen.getByRole('combobox'), { target: { value } });
  type('te');
  type('tent');
  await screen.findByText('A tent for 3 * 4 in C# or a_b');
  screen.getByText('Trips');
  // Two changes came without a pause, and the service was asked once, for the later one.
  expect(asked('searchNoteList').map(([, query]) => query)).toEqual(['tent']);
  type('label:acme');
  await screen.findByText('No label called “acme”');
  type('tents');
  // Enter comes before the answer for tents. The palette remembers the choice, and what is added
  // to the field from here on is kept apart from the query: the text minus its first five
  // characters leaves " and stoves".
  fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Enter' });
  type('tents and stoves');
  await vi.waitUntil(() => getNoteState().activeNoteId === 9);
  // The added words never became a search of their own.
  expect(asked('searchNoteList').at(-1)?.[1]).toBe('tents');
  expect(usePanelStore.getState()).toMatchObject({ commandSearchOpen: false, settingsOpen: false });
  // Whoever types on means the found note. Its page is not here, and the next test wants the focus
  const typedOn = () => (document.activeElement as HTMLTextAreaElement).value;
  await vi.waitUntil(() => typedOn() === ' and stoves');
  dropTyping();
});

test('a sidebar that was just collapsed peeks only once the pointer has left and come back', () => {
  vi.useFakeTimers();
  const { result } = renderHook(useSidebarCollapse);
  // Each step is followed by 119 ms, and the peek is read then. The first showPeek is refused
  // because the pointer has not left the toggle since the click; after leaveToggle the second one
  // works.
  const peeks = (['toggle', 'showPeek', 'leaveToggle', 'showPeek', 'hidePeek'] as const).map((step) => {
    act(() => result.current[step]());
    act(() => vi.advanceTimersByTime(119));
    return result.current.peek;
  });
  // hidePeek takes effect at 120 ms: at 119 the sidebar still peeks, and this last millisecond
  // ends it.
  act(() => vi.advanceTimersByTime(1));
  expect([...peeks, result.current.peek]).toEqual([false, false, false, true, true, false]);
});

test('a sidebar that the keys open over a cramped window has the focus', async () => {
  vi.stubGlobal('innerWidth', 600);
  const sidebar = document.body.appendChild(document.createElement('aside'));
  const row = sidebar.appendChild(document.createElement('button'));
  onTestFinished(() => {
    vi.unstubAllGlobals();
    sidebar.remove();
  });
  const { result } = renderHook(useSidebarCollapse);
  // The hook alone draws nothing, so the element that a component would attach is put into its ref
  // by hand.
  result.current.element.current = sidebar;
  act(() => result.current.toggle());
  await vi.waitUntil(() => document.activeElement === row);
  expect(result.current.peek).toBe(true);
});

// The columns are the element, the height of the pointer, the way it moves sideways, the buttons
// held during the move, and the expected number of drags. The first two rows enclose the
// threshold: 2 pixels are still a click, 3 are a drag.
test.each([
  ['three pixels on the title', 'p', 10, 3, 1, 1],
  ['two pixels', 'p', 10, 2, 1, 0],
  ['a button', 'button', 10, 9, 1, 0],
  ['the page below', 'p', 200, 9, 1, 0],
  ['a release that was not seen', 'p', 10, 9, 0, 0],
])('a drag by hand on macOS: %s', (_what, tag, clientY, way, buttons, drags) => {
  service = fakeService();
  const stop = followTitleBarDrag();
  const target = document.body.appendChild(document.createElement(tag));
  fireEvent.pointerDown(target, { button: 0, clientX: 50, clientY });
  fireEvent.pointerMove(target, { buttons, clientX: 50 + way, clientY });
  // No release event is sent, yet a drag that has begun must have been ended by now: the first row
  // expects one start and one stop.
  stop();
  target.remove();
  expect([asked('startControlPanelDrag').length, asked('stopControlPanelDrag').length]).toEqual([
    drags,
    drags,
  ]);
});
