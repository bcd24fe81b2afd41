import type { SyncTrouble } from '../../shared/bridge/accountRecords.ts';
import { readPreference, removePreference, writePreference } from '../preferences.ts';

const KEY = 'knownSyncTrouble';

/** Until sync works again, the user is told of a trouble once, also over a restart. */
export const isKnownTrouble = (trouble: SyncTrouble): boolean => readPreference(KEY) === trouble;
export const noteKnownTrouble = (trouble: SyncTrouble): void => writePreference(KEY, trouble);
export const forgetKnownTrouble = (): void => removePreference(KEY);
