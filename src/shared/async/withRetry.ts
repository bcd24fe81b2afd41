import { delay } from './delay.ts';

export interface RetryOptions {
  /** After the first attempt. */
  maxRetries?: number;
  /** Milliseconds before the first retry; each further wait is longer by the factor. */
  initialDelay?: number;
  maxDelay?: number;
  backoffMultiplier?: number;
  /** Without it every failure is worth another attempt. */
  shouldRetry?(failure: unknown): boolean;
}

/** Answers the first success, or fails just as the last attempt did. */
export async function withRetry<Result>(
  operation: () => Promise<Result>,
  options: RetryOptions = {},
): Promise<Result> {
  const { maxRetries = 3, maxDelay = 10_000, backoffMultiplier = 2, shouldRetry = () => true } = options;
  let wait = options.initialDelay ?? 1000;
  for (let retries = 0; ; retries++) {
    try {
      return await operation();
    } catch (failure) {
      if (retries >= maxRetries || !shouldRetry(failure)) throw failure;
    }
    await delay(wait);
    wait = Math.min(wait * backoffMultiplier, maxDelay);
  }
}

const PASSING_FILE_FAULTS = ['EBUSY', 'ENOENT', 'EPERM', 'EAGAIN'];

/** For files that another program holds for a moment. */
export const createFileRetryStrategy = (): RetryOptions => ({
  maxRetries: 2,
  initialDelay: 500,
  shouldRetry: (failure) => PASSING_FILE_FAULTS.includes((failure as { code?: string } | null)?.code ?? ''),
});
