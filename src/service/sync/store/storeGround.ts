import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { RowPlaces } from './rowPlaces.ts';
import type { SyncedRows } from './syncedRows.ts';
import type { SyncRecords } from './syncRecords.ts';
import type { UnknownFields } from './unknownFields.ts';
import type { Versions } from './versions.ts';

/** What every part of the sync store works on. */
export interface StoreGround {
  database: DatabaseManager;
  records: SyncRecords;
  rows: SyncedRows;
  places: RowPlaces;
  unknown: UnknownFields;
  versions: Versions;
}
