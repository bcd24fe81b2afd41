/*
 * Checks how often and when `withRetry` repeats an operation, and which failures the API and file
 * strategies find worth repeating. Fake timers stand in for the waits, and the clock moves with
 * them, so the start of each attempt can be measured exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createApiRetryStrategy, httpError } from './apiRetryStrategy.ts';
import { createFileRetryStrategy, withRetry } from './withRetry.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('waits longer each time, and fails as the last attempt did', async () => {
  const start = Date.now();
  const attempts: number[] = [];
  // The `catch` is attached before the timers run, so the final rejection is never left unhandled.
  const outcome = withRetry(async () => {
    attempts.push(Date.now() - start);
    throw new Error(`attempt ${attempts.length}`);
  }).catch((error: Error) => error.message);
  await vi.runAllTimersAsync();
  expect(await outcome).toBe('attempt 4');
  // The default waits of 1000, 2000 and 4000 ms add up to these starts; the cap of 10,000 is not
  // reached.
  expect(attempts).toEqual([0, 1000, 3000, 7000]);
});

test('a failure that is not worth it ends the attempts', async () => {
  const failure = httpError('no', 403);
  const operation = vi.fn().mockRejectedValue(failure);
  await expect(withRetry(operation, createApiRetryStrategy())).rejects.toBe(failure);
  expect(operation).toHaveBeenCalledOnce();
});

// Two retries after the first attempt make three calls; a code outside the strategy's list stops
// after one.
test.each([
  ['EBUSY', 3],
  ['ENOSPC', 1],
])('a file that fails with %s is tried %i times', async (code, attempts) => {
  const operation = vi.fn().mockRejectedValue({ code });
  const outcome = withRetry(operation, createFileRetryStrategy()).catch(() => 'failed');
  await vi.runAllTimersAsync();
  expect([await outcome, operation.mock.calls.length]).toEqual(['failed', attempts]);
});

// No status means another try. A wait of exactly 30 seconds is still accepted, and a final code
// outweighs a status that would otherwise be retried, as with 500.
test.each([
  [{}, true],
  [{ status: 400 }, false],
  [{ status: 404 }, false],
  [{ status: 408 }, true],
  [{ status: 503 }, true],
  [{ response: { status: 401 } }, false],
  [{ status: 429 }, true],
  [{ status: 429, retryAfterSeconds: 30 }, true],
  [{ status: 429, retryAfterSeconds: 60 }, false],
  [{ status: 429, code: 'PROVIDER_OUT_OF_CREDIT' }, false],
  [{ status: 500, code: 'API_KEY_MISSING' }, false],
  [{ code: 'LLM_REQUEST_TIMEOUT' }, false],
])('a request that failed with %o is tried again: %s', (failure, again) => {
  expect(createApiRetryStrategy().shouldRetry?.(failure)).toBe(again);
});
