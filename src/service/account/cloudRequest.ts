import { StringDecoder } from 'node:string_decoder';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fieldsOf, parseJson, textOrNull } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';

const REQUEST_TIMEOUT_MS = 15_000;
/** The limit grows with the body, or a slow line could never send a first sync's large batches. */
const BYTES_PER_EXTRA_SECOND = 32_000;
/** After its beginning an answer may take as long as it needs, but not fall silent. */
const LONGEST_SILENCE_MS = 30_000;
/** A page of records comes in smaller ones then. */
const MOST_BYTES = 64 << 20;
/** Only sealed bodies are long. Hundreds of millions of empty objects are a small file on the line, and would freeze us. */
const MOST_PARTS = 200_000;
const PART_STARTS = [...',[{'].map((character) => character.charCodeAt(0));

export type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

/** A request of the signed-in device. Answers the parsed body, and fails with a `CloudApiError`. */
export type ApiRequest = (
  method: Method,
  path: string,
  body?: unknown,
  options?: { signal?: AbortSignal | undefined; timeoutMs?: number },
) => Promise<unknown>;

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

interface CloudRequest {
  method: Method;
  url: string;
  body?: unknown;
  token?: string;
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
}

function countParts(piece: Buffer): number {
  let parts = 0;
  for (const start of PART_STARTS)
    for (let at = piece.indexOf(start); at >= 0; at = piece.indexOf(start, at + 1)) parts++;
  return parts;
}

/** Piece by piece. A page of long meetings has many megabytes, and decoding them at once would hold a dictation up. */
async function readText({ body }: Response, onPiece: () => void): Promise<string> {
  const decoder = new StringDecoder();
  let [text, bytes, parts] = ['', 0, 0];
  for await (const bytesOfPiece of body ?? []) {
    const piece = Buffer.from(bytesOfPiece);
    onPiece();
    if (text) await nextTurn();
    bytes += piece.length;
    parts += countParts(piece);
    if (bytes > MOST_BYTES || parts > MOST_PARTS) throw new CloudApiError(200, 'answer_too_large');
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
  const abortIn = (milliseconds: number) => setTimeout(() => limit.abort(), milliseconds);
  let timer = abortIn(timeoutMs + extraMs);
  const signal = request.signal ? AbortSignal.any([limit.signal, request.signal]) : limit.signal;
  try {
    // A redirect would lead what is sent to other hosts, also to those on this machine and its network
    const response = await send(url, { method, headers, body, signal, redirect: 'error' });
    const text = await readText(response, () => {
      clearTimeout(timer);
      timer = abortIn(LONGEST_SILENCE_MS);
    });
    return { response, text };
  } catch (error) {
    request.signal?.throwIfAborted();
    if (error instanceof CloudApiError) throw error;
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
