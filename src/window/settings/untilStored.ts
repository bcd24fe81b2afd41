import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { withRetry } from '../../shared/async/withRetry.ts';
import { messageOf } from '../../shared/messageOf.ts';

const changes = new SerialQueue();

/** "Database or disk is full", "database is locked": it can pass. */
const canPass = (failure: unknown) => /disk|database/i.test(messageOf(failure));

/** Sends a change of words or snippets until the database takes it, and the next one only then. */
export const untilStored = <Answer>(send: () => Promise<Answer>): Promise<Answer> =>
  changes.run(() =>
    withRetry(send, {
      maxRetries: Infinity,
      initialDelay: 3000,
      backoffMultiplier: 1,
      shouldRetry: canPass,
    }),
  );
