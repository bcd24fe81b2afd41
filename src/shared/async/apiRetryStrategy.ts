import { OUT_OF_CREDIT_CODE } from '../outOfCredit.ts';
import type { RetryOptions } from './withRetry.ts';

/** A language model has not answered in its time. A repeat would be charged and not be quicker. */
export const LLM_REQUEST_TIMEOUT_CODE = 'LLM_REQUEST_TIMEOUT';

/** Requests that never left this computer and would be refused again. */
const PROXY_REFUSAL_CODES = [
  'ORVANE_SIGNED_OUT',
  'ORIGIN_NOT_ALLOWED',
  'API_KEY_MISSING',
  'INVALID_URL',
  'INVALID_METHOD',
  'INVALID_BODY',
  'INVALID_SLOT',
];
const FINAL_CODES: ReadonlySet<unknown> = new Set([
  LLM_REQUEST_TIMEOUT_CODE,
  OUT_OF_CREDIT_CODE,
  ...PROXY_REFUSAL_CODES,
]);
const MAX_RETRY_AFTER_SECONDS = 30;

/** A request that was answered, with an error. */
export interface HttpError extends Error {
  status: number;
  /** What the answer's Retry-After header asks for. */
  retryAfterSeconds?: number;
}

export const httpError = (message: string, status: number): HttpError =>
  Object.assign(new Error(message), { status });

interface RequestFailure {
  code?: unknown;
  status?: unknown;
  response?: { status?: unknown };
  retryAfterSeconds?: unknown;
}

/** Tries a provider again when it was out of reach, busy or broken, and not when it said no. */
export const createApiRetryStrategy = (): RetryOptions => ({
  shouldRetry(failure) {
    const { code, status: ownStatus, response, retryAfterSeconds } = (failure ?? {}) as RequestFailure;
    if (FINAL_CODES.has(code)) return false;
    const status = ownStatus ?? response?.status;
    if (typeof status !== 'number') return true;
    if (status === 429) return !(Number(retryAfterSeconds) > MAX_RETRY_AFTER_SECONDS);
    return status === 408 || (status >= 500 && status < 600);
  },
});
