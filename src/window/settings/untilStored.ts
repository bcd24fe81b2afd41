import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { withRetry } from '../../shared/async/withRetry.ts';
import { storageTroubleOf } from '../../shared/storage/storageTrouble.ts';

const changes = new SerialQueue();

/** Sends a change of words or snippets until the database takes it, and the next one only then. */
export const untilStored = <Answer>(send: () => Promise<Answer>): Promise<Answer> =>
  changes.run(() =>
    withRetry(send, {
      maxRetries: Infinity,
      initialDelay: 3000,
      backoffMultiplier: 1,
      shouldRetry: (failure) => storageTroubleOf(failure) !== null,
    }),
  );
