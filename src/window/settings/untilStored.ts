import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { type RetryOptions, withRetry } from '../../shared/async/withRetry.ts';
import { storageTroubleOf } from '../../shared/storage/storageTrouble.ts';

/** A full disk has room again at some time, and a locked database is free: seconds later, all is stored. */
export const WHILE_STORAGE_REFUSES: RetryOptions = {
  maxRetries: Infinity,
  initialDelay: 3000,
  backoffMultiplier: 1,
  shouldRetry: (failure) => storageTroubleOf(failure) !== null,
};

const changes = new SerialQueue();

/** Sends a change of words or snippets until the database takes it, and the next one only then. */
export const untilStored = <Answer>(send: () => Promise<Answer>): Promise<Answer> =>
  changes.run(() => withRetry(send, WHILE_STORAGE_REFUSES));
