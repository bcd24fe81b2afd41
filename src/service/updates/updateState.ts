/*
 * Decides whether an installation can update itself and folds update events into one state record.
 * The verdict of `updaterSupport` goes into the first record, and from then on `reduceUpdateState`
 * answers the next record for an event. `shouldCheck` and `shouldDownload` read such a record to
 * tell whether work may begin. Nothing here does the work or keeps anything between calls, so the
 * caller has to hold the current record and pass it in again.
 */
import type { UpdateState } from '../../shared/bridge/applicationRecords.ts';
import { clamp } from '../../shared/clamp.ts';
import type { Platform } from '../../shared/platform.ts';
import { NO_UPDATES } from '../../shared/updateState.ts';
import type { UpdateConfig } from './updateConfig.ts';

export interface Installation {
  isPackaged: boolean;
  platform: Platform;
  /** The file that the program was started from, if it is an AppImage. */
  appImage: string | null;
  config: UpdateConfig | null;
}

export interface UpdaterSupport {
  supported: boolean;
  /** Why the application does not update itself. */
  reason: UpdateState['unsupportedReason'];
}

export function updaterSupport({ isPackaged, platform, appImage, config }: Installation): UpdaterSupport {
  if (!isPackaged) return { supported: false, reason: 'development' };
  // Asked before the feed, so a Linux installation that is no AppImage gets this reason even when
  // no feed is configured either.
  if (platform === 'linux' && !appImage) return { supported: false, reason: 'package-manager' };
  return config ? { supported: true, reason: null } : { supported: false, reason: 'no-feed' };
}

export type UpdateEvent =
  | { type: 'check-started' }
  | { type: 'update-available'; version: string }
  | { type: 'update-not-available'; at: number }
  | { type: 'download-started' }
  | { type: 'download-progress'; percent: number }
  | { type: 'update-downloaded' }
  | { type: 'error'; at: number }
  | { type: 'install-failed' }
  | { type: 'auto-install-changed'; autoInstall: boolean }
  | { type: 'restart-deferred' }
  | { type: 'restart-cleared' };

export const initialUpdateState = ({
  support: { supported, reason },
  ...facts
}: Pick<UpdateState, 'currentVersion' | 'autoInstall'> & { support: UpdaterSupport }): UpdateState => ({
  ...NO_UPDATES,
  ...facts,
  supported,
  unsupportedReason: reason,
  status: supported ? 'idle' : 'unsupported',
});

/** Whoever asks: nothing is looked for while something comes or waits to be installed. */
export const shouldCheck = ({ supported, status }: UpdateState): boolean =>
  supported && !['checking', 'downloading', 'ready'].includes(status);

/** An announced update, or one whose download has failed. */
export function shouldDownload(state: UpdateState, userRequested: boolean): boolean {
  const { status, errorDuring, version, autoInstall } = state;
  // A failed check does not count as waiting, even if a version from an earlier announcement is
  // still in the record.
  const isWaiting = status === 'available' || (status === 'error' && errorDuring === 'download');
  return isWaiting && version !== null && (userRequested || autoInstall);
}

/** No other event touches a downloaded update: it stays, whatever a late answer says. */
const ABOUT_DOWNLOADED = new Set<UpdateEvent['type']>([
  'update-downloaded',
  'install-failed',
  'restart-deferred',
  'restart-cleared',
]);

/** Answers the very same record when the event changes nothing; any other one is news for the windows. */
export function reduceUpdateState(state: UpdateState, event: UpdateEvent): UpdateState {
  // Handled before the test of support, so the choice is recorded even where updates are
  // unsupported or one is already downloaded.
  if (event.type === 'auto-install-changed') return { ...state, autoInstall: event.autoInstall };
  const isReady = state.status === 'ready';
  if (!state.supported || (isReady && !ABOUT_DOWNLOADED.has(event.type))) return state;
  // For events that show things moving again: they drop the phase of an earlier failure. The
  // failures themselves start from `state`.
  const calm = { ...state, errorDuring: null };
  switch (event.type) {
    case 'check-started':
      return shouldCheck(state) ? { ...calm, status: 'checking' } : state;
    case 'update-available': {
      const found = { ...calm, version: event.version };
      // With automatic installation the state skips 'available' and counts as downloading at once,
      // so an error that follows is blamed on the download.
      return state.autoInstall
        ? { ...found, status: 'downloading', percent: 0 }
        : { ...found, status: 'available', percent: null };
    }
    case 'update-not-available':
      return { ...calm, status: 'up-to-date', version: null, percent: null, lastCheckedAt: event.at };
    case 'download-started':
      return { ...calm, status: 'downloading', percent: 0 };
    case 'download-progress':
      return { ...state, status: 'downloading', percent: Math.floor(clamp(event.percent, 0, 100)) };
    case 'update-downloaded':
      return { ...calm, status: 'ready', percent: 100 };
    case 'error': {
      // The event does not say what failed, so the phase is read from the status before it. The
      // version is kept, which lets `shouldDownload` allow another attempt after a failed
      // download.
      const errorDuring = state.status === 'downloading' ? 'download' : 'check';
      return { ...state, status: 'error', errorDuring, percent: null, lastCheckedAt: event.at };
    }
    case 'install-failed':
      // Leaves 'ready' and is recorded as a failed download, so the same version can be fetched
      // again. The time of the last check stays, since nothing was checked.
      return { ...state, status: 'error', errorDuring: 'download', percent: null };
    case 'restart-deferred':
      // Only a downloaded update can have a restart pending; in another status the same record
      // comes back.
      return isReady ? { ...state, restartPending: true } : state;
    case 'restart-cleared':
      return { ...state, restartPending: false };
  }
}
