import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, rename, rm, stat } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { type Logger, silentLogger } from '../../../../shared/logger.ts';
import { asDownloadError, DownloadError, isPassing, isRetryable } from './downloadError.ts';

export const USER_AGENT = 'Orvane/1.0';
const PROGRESS_THROTTLE_MS = 100;
const DEFAULT_MAX_RETRIES = 3;
/** A minute: a laptop that wakes, or a router that starts anew, has no network for so long. */
const RETRIES_ON_THE_WAY = 6;
const FIRST_BACKOFF_MS = 1000;
const MAX_BACKOFF_MS = 30_000;
const STALL_TIMEOUT_MS = 30_000;
const RANGE_NOT_SATISFIABLE = 416;

export interface DownloadOptions {
  /** Gets the bytes so far and in all, 0 while unknown; about ten times a second. */
  onProgress?: (downloaded: number, total: number) => void;
  /** Without it, a download that was under way is tried for longer than one that never began. */
  maxRetries?: number;
  firstBackoffMs?: number;
  signal?: AbortSignal;
  /** The exact size, for hosts that do not tell it. A longer file is refused. */
  expectedSize?: number;
  /** In either case of letters, like the other one. */
  sha256?: string;
  sha512?: string;
  fetch?: typeof fetch;
  logger?: Logger;
  stallTimeoutMs?: number;
}

/**
 * Downloads into `<destination>.tmp` and renames it once it is whole and its digest is right. A broken connection is
 * taken up again where it broke; so is what a crash or a lost network left, by the next call.
 */
export async function downloadFile(
  url: string,
  destination: string,
  options: DownloadOptions = {},
): Promise<string> {
  const { firstBackoffMs = FIRST_BACKOFF_MS, signal, logger = silentLogger } = options;
  const partial = `${destination}.tmp`;
  if (signal?.aborted) throw cancelled();
  logger.info('Download starting', { url, destination });
  let furthest = await partialSizeOf(destination);
  let isLeftover = furthest > 0;
  let { maxRetries = isLeftover ? RETRIES_ON_THE_WAY : DEFAULT_MAX_RETRIES } = options;
  if (isLeftover) logger.info('Resuming download', { offset: furthest });
  for (let attempt = 0; ; attempt++) {
    try {
      if (attempt > 0) {
        const delay = Math.min(firstBackoffMs * 2 ** (attempt - 1), MAX_BACKOFF_MS);
        logger.info('Retrying download', { attempt, delay, offset: await sizeOf(partial) });
        await pause(delay, undefined, { signal });
      }
      await fetchInto(partial, url, options);
      await verify(partial, options, url);
      await rename(partial, destination);
      logger.info('Download complete', { destination });
      return destination;
    } catch (failure) {
      const error = signal?.aborted ? cancelled() : asDownloadError(failure);
      const { message, code } = error;
      const received = await sizeOf(partial);
      // A weak connection breaks often, and still gets there.
      if (received > furthest) {
        attempt = 0;
        maxRetries = options.maxRetries ?? RETRIES_ON_THE_WAY;
      }
      furthest = Math.max(furthest, received);
      // The file may have changed since the earlier call.
      const isOutdated = isLeftover && code === 'ERR_CHECKSUM_MISMATCH';
      if (isOutdated) isLeftover = false;
      if (!isPassing(error)) await rm(partial, { force: true });
      if (isOutdated || (attempt < maxRetries && isRetryable(error))) {
        logger.warn('Download attempt failed', { attempt: attempt + 1, message, code });
        continue;
      }
      if (!error.isAbort) logger.error('Download failed', { url, message, code });
      throw error;
    }
  }
}

const cancelled = () => new DownloadError('Download cancelled', { isAbort: true });

/** One attempt, from where the last one broke. */
async function fetchInto(partial: string, url: string, options: DownloadOptions): Promise<void> {
  const { signal, onProgress = () => undefined, expectedSize = 0, fetch: request = fetch } = options;
  const offset = await sizeOf(partial);
  const stall = new AbortController();
  const response = await request(url, {
    // A compressed answer could neither be resumed nor measured.
    headers: {
      'User-Agent': USER_AGENT,
      'Accept-Encoding': 'identity',
      ...(offset > 0 && { Range: `bytes=${offset}-` }),
    },
    signal: signal ? AbortSignal.any([signal, stall.signal]) : stall.signal,
  });
  const { status, body } = response;
  if (status === RANGE_NOT_SATISFIABLE && offset > 0) {
    await body?.cancel();
    if (await isWhole(partial, response, options)) return onProgress(offset, offset);
    await rm(partial);
    return fetchInto(partial, url, options);
  }
  if ((status !== 200 && status !== 206) || !body) {
    await body?.cancel();
    throw new DownloadError(`HTTP ${status}`, { isHttpError: true, statusCode: status });
  }
  const start = status === 206 ? offset : 0;
  const total = totalOf(response, start) || expectedSize;
  const received = await writeBody(body, partial, { start, total, stall }, options);
  if (received >= total) return;
  throw new DownloadError(`Download incomplete: received ${received} of ${total} bytes`, {
    code: 'ERR_DOWNLOAD_INCOMPLETE',
  });
}

/** Answers how long the file is now. It is closed when this ends, so that nothing can bring back a deleted one. */
async function writeBody(
  body: ReadableStream<Uint8Array>,
  partial: string,
  { start, total, stall }: { start: number; total: number; stall: AbortController },
  { onProgress = () => undefined, expectedSize = 0, stallTimeoutMs = STALL_TIMEOUT_MS }: DownloadOptions,
): Promise<number> {
  const stalled = () =>
    stall.abort(
      new DownloadError(`Download stalled — no data received for ${stallTimeoutMs / 1000}s`, {
        code: 'ETIMEDOUT',
      }),
    );
  let timer = setTimeout(stalled, stallTimeoutMs);
  let received = start;
  let reportedAt = 0;
  const file = await open(partial, start > 0 ? 'a' : 'w');
  try {
    for await (const chunk of body) {
      clearTimeout(timer);
      timer = setTimeout(stalled, stallTimeoutMs);
      await file.writeFile(chunk);
      received += chunk.length;
      if (expectedSize > 0 && received > expectedSize) {
        throw new DownloadError(`Download is longer than its ${expectedSize} bytes`);
      }
      if (Date.now() - reportedAt < PROGRESS_THROTTLE_MS && !(total > 0 && received >= total)) continue;
      reportedAt = Date.now();
      onProgress(received, total);
    }
    // After a power cut a renamed file could be there without its content.
    await file.sync();
    return received;
  } finally {
    clearTimeout(timer);
    await file.close();
  }
}

/** The host has nothing beyond what is there. A crash between the last byte and the renaming leaves such a file. */
async function isWhole(partial: string, { headers }: Response, options: DownloadOptions): Promise<boolean> {
  if (options.sha256 || options.sha512)
    return verify(partial, options, '').then(
      () => true,
      () => false,
    );
  return (await sizeOf(partial)) === Number(headers.get('content-range')?.split('/').at(-1));
}

/** 0 when the server does not tell. */
function totalOf({ headers }: Response, offset: number): number {
  const whole = Number(headers.get('content-range')?.split('/').at(-1));
  const rest = Number(headers.get('content-length'));
  return whole || (rest ? offset + rest : 0);
}

/** How much of a file an earlier download has left, which the next one takes up. */
export const partialSizeOf = (destination: string): Promise<number> => sizeOf(`${destination}.tmp`);

const sizeOf = (path: string): Promise<number> =>
  stat(path).then(
    (file) => file.size,
    () => 0,
  );

async function verify(path: string, { sha256, sha512 }: DownloadOptions, url: string): Promise<void> {
  if (sha256) await requireDigest(path, 'sha256', sha256, 'Download', url);
  if (sha512) await requireDigest(path, 'sha512', sha512, 'Download', url);
}

/** Refuses a file that is not the expected one, to the byte. The message calls it `label`. */
export async function requireDigest(
  path: string,
  algorithm: 'sha256' | 'sha512',
  expected: string,
  label: string,
  url?: string,
): Promise<void> {
  const actual = await digestOf(path, algorithm);
  if (actual === expected.toLowerCase()) return;
  throw new DownloadError(`${label} failed integrity check (${algorithm} ${actual}, expected ${expected})`, {
    code: 'ERR_CHECKSUM_MISMATCH',
    url,
  });
}

async function digestOf(path: string, algorithm: string): Promise<string> {
  const hash = createHash(algorithm);
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest('hex');
}

export const sha256File = (path: string): Promise<string> => digestOf(path, 'sha256');
