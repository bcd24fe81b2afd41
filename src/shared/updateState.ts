import type { UpdateState } from './bridge/applicationRecords.ts';

/** What holds where nothing updates itself, and in a window until the service has answered. */
export const NO_UPDATES: Readonly<UpdateState> = {
  status: 'unsupported',
  supported: false,
  unsupportedReason: 'development',
  currentVersion: null,
  version: null,
  percent: null,
  errorDuring: null,
  autoInstall: true,
  restartPending: false,
  lastCheckedAt: null,
};
