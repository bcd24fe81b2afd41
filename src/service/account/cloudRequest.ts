import { StringDecoder } from 'node:string_decoder';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fieldsOf, parseJson, textOrNull } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';

const REQUEST_TIMEOUT_MS = 15_000;
/** The limit grows with the body, or a slow line could never send a first sync's large batches. */
const BYTES_PER_EXTRA_SECOND = 32_000;

export type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

/** A request of the signed-in device. Answers the parsed body, and fails with a `CloudApiError`. */
export type ApiRequest = (method: Method, path: string, body?: unknown) => Promise<unknown>;

export class CloudApiError extends Error {
  override readonly name = 'CloudApiError';
  /** 0 when no answer came. */
  readonly status: number;
  readonly code: string;
  readonly retryAfter: string | null;

  constructor(status: number, code: string, message?: string | null, retryAfter: string | null = null) {
    super(message || code);
    this.status = status;
    this.code = code;
    this.retryAfter = retryAfter;
  }
}

/** For an answer that lacks what it must hold. */
export const badResponse = (): CloudApiError => new CloudApiError(200, 'bad_response');

export const errorCode = (error: unknown): string =>
  error instanceof CloudApiError ? error.code : 'unknown';

export const statusOf = (error: unknown): number => (error instanceof CloudApiError ? error.status : 0);

export interface CloudRequest {
  method: Method;
  url: string;
  body?: unknown;
  token?: string;
  timeoutMs?: number | undefined;
}

/** Piece by piece. A page of long meetings has many megabytes, and decoding them at once would hold a dictation up. */
async function readText({ body }: Response): Promise<string> {
  const decoder = new StringDecoder();
  let text = '';
  for await (const piece of body ?? []) {
    if (text) await nextTurn();
    text += decoder.write(piece);
  }
  return text + decoder.end();
}

async function exchange(request: CloudRequest, send: typeof fetch) {
  const { method, url, token, timeoutMs = REQUEST_TIMEOUT_MS } = request;
  const body = request.body === undefined ? null : JSON.stringify(request.body);
  const headers = {
    Accept: 'application/json',
    ...(body !== null && { 'Content-Type': 'application/json' }),
    ...(token && { Authorization: `Bearer ${token}` }),
  };
  const limit = new AbortController();
  const extraMs = Math.floor((body?.length ?? 0) / BYTES_PER_EXTRA_SECOND) * 1000;
  const timer = setTimeout(() => limit.abort(), timeoutMs + extraMs);
  try {
    const response = await send(url, { method, headers, body, signal: limit.signal });
    clearTimeout(timer);
    return { response, text: await readText(response) };
  } catch (error) {
    if (limit.signal.aborted) throw new CloudApiError(0, 'timeout', "Orvane Cloud didn't answer in time.");
    throw new CloudApiError(0, 'network', messageOf(error));
  } finally {
    clearTimeout(timer);
  }
}

/** Null for a body that is empty or no JSON. Nothing is tried again here. */
export async function askCloud(request: CloudRequest, send: typeof fetch): Promise<unknown> {
  const { response, text } = await exchange(request, send);
  const answer = parseJson(text) ?? null;
  if (response.ok) return answer;
  const { code, message } = fieldsOf(fieldsOf(answer).error);
  const { status, headers } = response;
  throw new CloudApiError(
    status,
    textOrNull(code) ?? `http_${status}`,
    textOrNull(message),
    headers.get('retry-after'),
  );
}
