import { isDiskFull } from '../core/files/isDiskFull.ts';
import { toIpcFailure } from '../core/hub/ipcFailure.ts';

export const DISK_FULL = { messageKey: 'notes.upload.diskFull' };

/** A full disk can break any step, and what a program says of it is nothing for a user to read. */
export const fileFailure = (failure: unknown) => ({
  ...toIpcFailure(failure),
  ...(isDiskFull(failure) && DISK_FULL),
});
