import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { type RetryOptions, withRetry } from '../../shared/async/withRetry.ts';
import { storageTroubleOf } from '../../shared/storage/storageTrouble.ts';
import { readFlag, removePreference, writePreference } from '../preferences.ts';

export const RETRY_AFTER_MS = 3000;

/** A full disk has room again at some time, and a locked database is free: seconds later, all is stored. */
export const WHILE_STORAGE_REFUSES: RetryOptions = {
  maxRetries: Infinity,
  initialDelay: RETRY_AFTER_MS,
  backoffMultiplier: 1,
  shouldRetry: (failure) => storageTroubleOf(failure) !== null,
};

type StoredList = 'customDictionary' | 'snippets';

const changes = new SerialQueue();
const waiting = { customDictionary: 0, snippets: 0 };
const markOf = (list: StoredList) => `unstored.${list}`;

/** Whether the last run ended before the database had taken a change. This window's own list has it. */
export const wasLeftUnstored = (list: StoredList): boolean => readFlag(markOf(list));

export function tellStored(list: StoredList): void {
  if (waiting[list] === 0) removePreference(markOf(list));
}

/** Sends a change of words or snippets until the database takes it, and the next one only then. */
export function untilStored<Answer>(list: StoredList, send: () => Promise<Answer>): Promise<Answer> {
  waiting[list]++;
  writePreference(markOf(list), true);
  return changes
    .run(() => withRetry(send, WHILE_STORAGE_REFUSES))
    .finally(() => {
      waiting[list]--;
      tellStored(list);
    });
}
