import type { SyncStatus } from '../bridge/accountRecords.ts';

export const OFF_STATUS: Readonly<SyncStatus> = {
  state: 'off',
  reason: 'signed_out',
  step: null,
  lastSyncedAt: null,
  pending: 0,
  error: null,
  accountHasKeys: null,
  pairingCode: null,
  keysOnDevice: false,
  shared: null,
};
