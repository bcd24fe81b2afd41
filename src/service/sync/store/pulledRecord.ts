import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { RemoteVersion } from '../conflicts.ts';
import type { SyncRecordPayload } from '../syncPayload.ts';
import type { SyncedRows } from './syncedRows.ts';
import type { RecordKey, SyncRecords } from './syncRecords.ts';
import type { UnknownFields } from './unknownFields.ts';
import type { Versions } from './versions.ts';

export interface RowVersion extends RecordKey {
  /** Null for a delete. */
  payload: SyncRecordPayload | null;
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

/** What every part of the sync store works on. */
export interface StoreGround {
  database: DatabaseManager;
  records: SyncRecords;
  rows: SyncedRows;
  unknown: UnknownFields;
  versions: Versions;
}
