import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { loadFolderNotes } from '../notes/store/index.ts';
import { awaitLetters } from '../notes/typedAhead.ts';
import { getSettings, i18n } from '../settings/index.ts';
import {
  openNote,
  openSettings,
  setCommandSearchOpen,
  setMeetingRecordingRequest,
  showSettings,
  usePanelStore,
} from './panelNavigation.ts';

async function takeMeetingNote(): Promise<void> {
  const pending = await bridge.getPendingMeetingNoteNavigation();
  if (!pending) return;
  const { noteId, folderId, event, trigger, endsRunning } = pending;
  openNote(noteId, folderId);
  awaitLetters(noteId, i18n.t('notes.list.newNote'));
  setMeetingRecordingRequest({ noteId, folderId, event, endsRunning });
  const docks = trigger === 'hotkey' && getSettings().meetingHotkeyLayoutMode === 'side-panel';
  if (docks) usePanelStore.setState({ isDocked: true });
  await Promise.all([loadFolderNotes(folderId), docks && bridge.snapToMeetingMode()]);
}

async function takeNote(): Promise<void> {
  const pending = await bridge.getPendingNoteNavigation();
  if (!pending) return;
  openNote(pending.noteId, pending.folderId);
  await loadFolderNotes(pending.folderId ?? null);
}

async function takeSettings(): Promise<void> {
  const pending = await bridge.getPendingSettings();
  if (pending?.section) openSettings(pending.section);
  else if (pending) showSettings();
}

const SHORTCUTS = new Map([
  ['k', () => setCommandSearchOpen(true)],
  [',', showSettings],
]);

function followKey(event: KeyboardEvent): void {
  const shortcut = SHORTCUTS.get(event.key);
  if (!shortcut || !(bridge.getPlatform() === 'darwin' ? event.metaKey : event.ctrlKey)) return;
  event.preventDefault();
  shortcut();
}

/** Goes where the service and the keyboard ask, also for what was asked before this page was there. Answers its end. */
export function followNavigationRequests(): () => void {
  const take = (request: () => Promise<void>) => () =>
    inBackground(request(), 'Failed to open a note', 'panel');
  const stops = [
    bridge.onMeetingNoteNavigationPending(take(takeMeetingNote)),
    bridge.onNoteNavigationPending(take(takeNote)),
    bridge.onSettingsPending(take(takeSettings)),
  ];
  take(takeMeetingNote)();
  take(takeNote)();
  take(takeSettings)();
  addEventListener('keydown', followKey);
  return () => {
    for (const stop of stops) stop();
    removeEventListener('keydown', followKey);
  };
}
