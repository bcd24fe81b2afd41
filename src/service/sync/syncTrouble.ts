import type { SyncStatus, SyncTrouble } from '../../shared/bridge/accountRecords.ts';

const LONG_MS = 3 * 86_400_000;
/** After a holiday the first pass may only be too early for the network. */
const FAILURES_IN_EARNEST = 3;

const BY_CODE: Readonly<Record<string, SyncTrouble>> = {
  storage_full: 'storage_full',
  sync_not_set_up: 'deleted',
};

/**
 * Why this device syncs no more, where waiting does not help. Whoever turned sync off knows that, and no last sync is remembered
 * then. In another keychain, as on a new computer, neither the sign-in nor the keys can be read.
 */
export function syncTroubleOf(status: SyncStatus, failures: number, now: number): SyncTrouble | null {
  const { state, reason, error, lastSyncedAt } = status;
  if (state === 'off') return reason && lastSyncedAt !== null ? 'signed_out' : null;
  if (state !== 'error' && state !== 'needs_setup') return null;
  const isLong = failures >= FAILURES_IN_EARNEST && lastSyncedAt !== null && now - lastSyncedAt > LONG_MS;
  return BY_CODE[error?.code ?? ''] ?? (isLong ? 'failing' : null);
}
