// What the control panel shows. Any view, notice or key may send the user elsewhere through these.
import { create } from 'zustand';
import type { PendingMeetingNote } from '../../shared/bridge/meetingRecords.ts';
import { createNote, createNoteIn } from '../notes/createNote.ts';
import * as notes from '../notes/store/index.ts';

export const CONTROL_PANEL_VIEWS = [
  'home',
  'insights',
  'chat',
  'personal-notes',
  'upload',
  'dictionary',
  'voices',
  'integrations',
] as const;
export type ControlPanelView = (typeof CONTROL_PANEL_VIEWS)[number];

/** The service has made a note for a meeting, which the notes are to record into. */
type MeetingRecordingRequest = Pick<PendingMeetingNote, 'noteId' | 'folderId' | 'event' | 'endsRunning'>;

interface PanelState {
  activeView: ControlPanelView;
  /** Home is painted, or the user is elsewhere already: what home doesn't need is loaded only then. */
  isHomeDone: boolean;
  settingsOpen: boolean;
  /** Without one the settings open on their first page. */
  settingsSection: string | undefined;
  commandSearchOpen: boolean;
  meetingRecordingRequest: MeetingRecordingRequest | null;
  /** The home page is to scroll to it. */
  wantedDictationId: number | null;
  /** A window with room for one column shows the notes' tree, and not what it leads to. */
  wantsNotesTree: boolean;
  /** The window was put at the side of the screen for a meeting, which may be over by now. */
  isDocked: boolean;
}

const SETTINGS_CLOSED = { settingsOpen: false, settingsSection: undefined };

export const usePanelStore = create<PanelState>()(() => ({
  activeView: 'home',
  isHomeDone: false,
  ...SETTINGS_CLOSED,
  commandSearchOpen: false,
  meetingRecordingRequest: null,
  wantedDictationId: null,
  wantsNotesTree: false,
  isDocked: false,
}));

const { setState } = usePanelStore;

export const homeDone = (): void => setState({ isHomeDone: true });

usePanelStore.subscribe(({ activeView, commandSearchOpen, isHomeDone }) => {
  if (!isHomeDone && (activeView !== 'home' || commandSearchOpen)) homeDone();
});

/** The settings would cover it. */
export const showView = (activeView: ControlPanelView): void => setState({ activeView, ...SETTINGS_CLOSED });

export function showDictation(wantedDictationId: number): void {
  setState({ wantedDictationId });
  showView('home');
}

export const dictationShown = (): void => setState({ wantedDictationId: null });

export const openSettings = (settingsSection?: string): void =>
  setState({ settingsOpen: true, settingsSection });

/** Leaves settings that are open already where they are. */
export const showSettings = (): void => setState({ settingsOpen: true });

export const closeSettings = (): void => setState(SETTINGS_CLOSED);

export const setCommandSearchOpen = (commandSearchOpen: boolean): void => setState({ commandSearchOpen });

export const setMeetingRecordingRequest = (meetingRecordingRequest: MeetingRecordingRequest | null): void =>
  setState({ meetingRecordingRequest });

export function openNote(
  noteId: number,
  folderId: number | null = null,
  spaceId: number | null = null,
): void {
  if (folderId !== null) notes.openFolderById(folderId);
  else if (spaceId !== null) notes.openContainer(spaceId, null);
  notes.setActiveNoteId(noteId);
  showView('personal-notes');
}

export function openDeletedNotes(): void {
  notes.openView('trash');
  showView('personal-notes');
}

export function openContainer(spaceId: number, folderId: number | null): void {
  notes.openContainer(spaceId, folderId);
  showView('personal-notes');
}

export function openLabel(labelId: number): void {
  notes.openLabelPane({ kind: 'label', labelId });
  showView('personal-notes');
}

export function reviewLabels(labelId: number | null = null): void {
  notes.openLabelPane({ kind: 'review', labelId });
  showView('personal-notes');
}

/** In the notes where the user is, from any other page under "Personal". */
export async function newNote(): Promise<void> {
  const isAmongNotes = usePanelStore.getState().activeView === 'personal-notes';
  await (isAmongNotes ? createNote() : createNoteIn(null, null));
  showView('personal-notes');
}
