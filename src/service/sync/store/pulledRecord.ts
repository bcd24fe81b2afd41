import type { RemoteVersion } from '../conflicts.ts';
import type { SyncRecordPayload } from '../syncPayload.ts';
import type { RecordKey } from './syncRecords.ts';

export interface RowVersion extends RecordKey {
  /** Null for a delete. */
  payload: SyncRecordPayload | null;
  /** Its folder shows it there. Where the payload says otherwise, this person has deleted it here. */
  isShown?: boolean;
}

/** One version from the cloud, opened and found to be what it was filed as. */
export interface PulledRecord extends RowVersion, RemoteVersion {
  rid: string;
}

/**
 * - `written`: the row now holds the version. What had to be adjusted on the way goes back out as a change.
 * - `partial`: likewise, but what differs here is nobody else's concern.
 * - `settled`: it was a move or a delete, or was declined. Pushing this device's view would undo another's.
 */
export type Applied = 'written' | 'partial' | 'settled';
