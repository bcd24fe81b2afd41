// What every request to a provider has in common: its deadline, its retries and its errors.
import { createAbortError } from '../../../shared/async/abortError.ts';
import { createApiRetryStrategy, httpError } from '../../../shared/async/apiRetryStrategy.ts';
import { withRetry } from '../../../shared/async/withRetry.ts';
import { fieldsOf, parseJson } from '../../../shared/looseJson.ts';
import { outOfCreditDetails } from '../../../shared/outOfCredit.ts';
import {
  getLlmRequestTimeoutSeconds,
  llmRequestTimeoutError,
} from '../../../shared/reasoning/llmRequestTimeout.ts';
import { extractApiErrorMessage, parseRetryAfterSeconds } from '../../../shared/reasoning/replyErrors.ts';
import type { InferenceRequest, ProviderContext } from './adapter.ts';

export const isRetryable = (failure: unknown): boolean =>
  createApiRetryStrategy().shouldRetry?.(failure) ?? false;

/** Ends at the scope's deadline or the caller's stop, also while the work waits for something that it cannot abort. */
export async function withinDeadline<Result>(
  { signal: caller, config }: InferenceRequest,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const seconds = getLlmRequestTimeoutSeconds({ scope: config.inferenceScope });
  const deadline = new AbortController();
  const timer = setTimeout(() => deadline.abort(llmRequestTimeoutError(seconds)), seconds * 1000);
  const signal = AbortSignal.any([deadline.signal, ...(caller ? [caller] : [])]);
  try {
    signal.throwIfAborted();
    return await new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
      work(signal).then(resolve, reject);
    });
  } finally {
    clearTimeout(timer);
  }
}

export const retryUnlessAborted = <Result>(
  { context, config }: InferenceRequest,
  signal: AbortSignal | undefined,
  attempt: () => Promise<Result>,
): Promise<Result> =>
  withRetry(() => (signal?.aborted ? Promise.reject(createAbortError()) : attempt()), {
    ...(config.triesOnce && { maxRetries: 0 }),
    initialDelay: context.retryDelayMs,
    shouldRetry: (failure) => !signal?.aborted && isRetryable(failure),
  });

/** Sends one request, and fails unless the answer is a success. */
export type Open = (signal: AbortSignal) => Promise<Response>;

/** A network's sign-in page, or that of a server's own interface, would come again however often it is asked for. */
async function jsonOf(response: Response): Promise<unknown> {
  const text = await response.text();
  const json = parseJson(text);
  if (json === undefined)
    throw httpError(`Invalid response structure: ${text.slice(0, 100)}`, response.status);
  return json;
}

export const jsonWithinDeadline = (request: InferenceRequest, open: Open): Promise<unknown> =>
  withinDeadline(request, async (signal) => jsonOf(await open(signal)));

/** A whole reply: each attempt has a deadline of its own. */
export const requestJson = (request: InferenceRequest, open: Open): Promise<unknown> =>
  retryUnlessAborted(request, request.signal, () => jsonWithinDeadline(request, open));

/** A streamed reply: one deadline for all of it, and no retry once it has begun. */
export const requestStream = <Opened, Reply>(
  request: InferenceRequest,
  open: (signal: AbortSignal) => Promise<Opened>,
  read: (opened: Opened, signal: AbortSignal) => Promise<Reply>,
): Promise<Reply> =>
  withinDeadline(request, async (signal) =>
    read(await retryUnlessAborted(request, signal, () => open(signal)), signal),
  );

export interface JsonPost {
  url: string;
  headers: Record<string, string>;
  body: object;
}

export const postJson = (context: ProviderContext, { url, headers, body }: JsonPost, signal: AbortSignal) =>
  context.fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
    signal,
  });

export const bodyTextOf = (response: Response): Promise<string> => response.text().catch(() => '');

export const retryAfterOf = (response: Response) => ({
  retryAfterSeconds: parseRetryAfterSeconds(response.headers.get('retry-after')),
});

/** A refusal fails in the provider's own words. */
export async function expectSuccess(response: Response, label: string, context: ProviderContext) {
  if (response.ok) return response;
  const { status, statusText } = response;
  const text = await bodyTextOf(response);
  const responseBody = parseJson(text) ?? { error: text.slice(0, 500) || statusText };
  const message = extractApiErrorMessage(responseBody, `${label} API error: ${status}`);
  // Not the message, which may quote what was said
  const { code, type } = fieldsOf(fieldsOf(responseBody).error);
  context.log(`${label.toUpperCase()}_API_ERROR_DETAIL`, { status, statusText, code, type });
  throw Object.assign(httpError(message, status), {
    responseBody,
    ...retryAfterOf(response),
    ...outOfCreditDetails(status, text),
  });
}

/** Some servers answer in one piece although they were asked for a stream. */
export const isJsonResponse = (response: Response): boolean =>
  response.headers.get('content-type')?.includes('application/json') ?? false;
