/*
 * Keeps one copy of the sync status for all views of the window, starting from OFF_STATUS. The
 * first subscribed hook starts the mirror, which listens for pushes and then asks once. Later
 * pushes and adopted answers replace the copy and wake the subscribed views.
 */
import { useSyncExternalStore } from 'react';
import { OFF_STATUS } from '../../shared/account/offStatus.ts';
import type { SyncStatus } from '../../shared/bridge/accountRecords.ts';
import { bridge } from '../bridge/index.ts';
import { ServiceMirror } from '../bridge/serviceMirror.ts';

const mirror = new ServiceMirror<SyncStatus>({
  initial: OFF_STATUS,
  ask: () => bridge.syncGetStatus(),
  follow: bridge.onSyncStatusChanged,
});

export const useSyncStatus = (): SyncStatus => useSyncExternalStore(mirror.subscribe, mirror.get);

export const adoptSyncStatus = (status: SyncStatus): SyncStatus => mirror.adopt(status);

/**
 * If the call rejects, the copy stays as it was and the caller gets the failure.
 */
export const requestSyncNow = async (): Promise<SyncStatus> => adoptSyncStatus(await bridge.syncNow());

type SyncViewState = 'unavailable' | 'waiting' | 'recovery' | 'unlock' | 'setup' | 'active';

/** Which of its faces the sync section shows. */
export function syncViewState({ state, step, accountHasKeys }: SyncStatus): SyncViewState {
  // The step and the keys count only under needs_setup: a state that is neither off, locked nor
  // needs_setup is shown as active.
  if (state === 'off') return 'unavailable';
  if (state === 'locked') return 'waiting';
  if (state !== 'needs_setup') return 'active';
  if (step === 'confirm_recovery') return 'recovery';
  return accountHasKeys ? 'unlock' : 'setup';
}
