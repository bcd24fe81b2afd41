/*
 * Runs downloadFile against a local HTTP server whose answers break off, stall, refuse or fall
 * short, then checks the bytes on disk and the ranges that were asked for. Each test hands serve a
 * script of answers, and the shared ranges array both records the requests and picks the next
 * answer. The folder is new for each test, so listing it shows whether a partial file stayed
 * behind. The remaining tests cover retries without a server, the removal of leftovers, the size
 * check and disk space.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '../../../../shared/logger.ts';
import { checkDiskSpace } from './diskSpace.ts';
import { DownloadError } from './downloadError.ts';
import { cleanupStaleDownloads, validateFileSize } from './downloadedFiles.ts';
import { type DownloadOptions, downloadFile } from './downloadFile.ts';
import { whenPossible } from './whenPossible.ts';

/**
 * 251 divides neither 80,000 nor 100,000, so the pattern is shifted at the offsets where these
 * tests resume, and a piece written in the wrong place changes the content.
 */
const content = Buffer.from(Array.from({ length: 200_000 }, (_, index) => index % 251));
/**
 * Upper case on purpose: the computed digest is in lower case, so these downloads succeed only if
 * the comparison ignores case.
 */
const sha256 = createHash('sha256').update(content).digest('hex').toUpperCase();

type Answer = (request: IncomingMessage, response: ServerResponse, offset: number) => void;
let folder: string;
let destination: string;
let server: Server;
/** The range each request asked for. */
let ranges: Array<string | undefined>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-download-test-'));
  destination = join(folder, 'model.bin');
  ranges = [];
});
afterEach(() => {
  // A stalling answer never ends its response, so its connection has to be cut; close by itself
  // only stops new ones.
  server?.closeAllConnections();
  server?.close();
  rmSync(folder, { recursive: true, force: true });
});

/** Answers the first request with the first answer, and so on; the last one stays. */
async function serve(...answers: Answer[]): Promise<string> {
  server = createServer((request, response) => {
    // The count is read before this request is pushed, so the first request gets index 0. With two
    // answers, the third request and later ones stay at index 1.
    const answer = answers[Math.min(ranges.length, answers.length - 1)];
    ranges.push(request.headers.range);
    // 'bytes=100000-' gives 100000, and a request without a range gives 0.
    answer?.(request, response, Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/model.bin`;
}
const whole: Answer = (_, response) =>
  response.writeHead(200, { 'Content-Length': content.length }).end(content);
const rest: Answer = (_, response, offset) =>
  response
    .writeHead(206, { 'Content-Range': `bytes ${offset}-${content.length - 1}/${content.length}` })
    .end(content.subarray(offset));
/**
 * Announces all 200,000 bytes but sends 100,000, then lets `then` decide how the connection goes
 * on. The 50 ms let the client store what was sent; an immediate cut could lose it and change the
 * next range.
 */
const half = (then: (response: ServerResponse) => void): Answer => {
  return (_, response) => {
    response.writeHead(200, { 'Content-Length': content.length });
    response.write(content.subarray(0, 100_000), () => setTimeout(() => then(response), 50));
  };
};
const status =
  (code: number): Answer =>
  (_, response) =>
    response.writeHead(code).end('no');

/**
 * An error's message is not enumerable, so the spread alone would drop it; code, statusCode and
 * the like are copied by the spread. An unexpected success becomes a string, which matches none of
 * the expected objects.
 */
const failureOf = (url: string, options: DownloadOptions = {}) =>
  downloadFile(url, destination, options).then(
    () => 'success',
    (error) => ({ message: error.message, ...error }),
  );

describe('a download', () => {
  test('that breaks is taken up where it broke, and reports its progress', async () => {
    const url = await serve(
      half((response) => response.destroy()),
      rest,
    );
    const progress: number[][] = [];
    await downloadFile(url, destination, { sha256, onProgress: (...report) => progress.push(report) });
    expect(readFileSync(destination).equals(content)).toBe(true);
    expect(ranges).toEqual([undefined, 'bytes=100000-']);
    // The last report comes through even within 100 ms of the one before, because the throttle
    // lets a complete count pass.
    expect(progress.at(-1)).toEqual([content.length, content.length]);
    expect(readdirSync(folder)).toEqual(['model.bin']);
  });

  test('that stalls is taken up too, and starts over where the server knows no ranges', async () => {
    const url = await serve(
      half(() => undefined),
      whole,
    );
    // The second answer is a 200 although a range was asked for, so the partial file must be
    // overwritten. Appending would give 300,000 bytes and a wrong digest.
    await downloadFile(url, destination, { sha256, stallTimeoutMs: 200 });
    expect(ranges).toEqual([undefined, 'bytes=100000-']);
  });

  test('resumes what a crash left behind', async () => {
    writeFileSync(`${destination}.tmp`, content.subarray(0, 5));
    await downloadFile(await serve(rest), destination, { sha256 });
    expect(ranges).toEqual(['bytes=5-']);
  });

  test('gets on over a connection that keeps breaking, and waits for the next call when there is none', async () => {
    const piece: Answer = (_, response, offset) => {
      response.writeHead(206, { 'Content-Range': `bytes ${offset}-${content.length - 1}/${content.length}` });
      response.write(content.subarray(offset, offset + 80_000), () =>
        setTimeout(() => response.destroy(), 50),
      );
    };
    const gone: Answer = (_, response) => response.destroy();
    const url = await serve(piece, piece, gone, rest);
    // One retry still allows three requests in the first call: each piece of 80,000 bytes makes
    // the file longer and sets the count back. Only the third request brings nothing and uses the
    // retry up.
    const options = { sha256, maxRetries: 1 };
    expect(await failureOf(url, options)).toMatchObject({ code: 'ECONNRESET' });
    // A reset connection says nothing against the file, so both pieces stay and the next call asks
    // from 160,000.
    expect(readFileSync(`${destination}.tmp`)).toHaveLength(160_000);
    await downloadFile(url, destination, options);
    expect(ranges).toEqual([undefined, 'bytes=80000-', 'bytes=160000-', 'bytes=160000-']);
  });

  test('waits out a network that is gone for a while, once it was under way', async () => {
    const gone: Answer = (_, response) => response.destroy();
    const begun = half((response) => response.destroy());
    // The first half raises the limit from three retries to six. The four dead connections use up
    // retries 1 to 4, and the fifth brings the rest; with three, the download would have ended at
    // the fourth request.
    await downloadFile(await serve(begun, gone, gone, gone, gone, rest), destination, {
      sha256,
      firstBackoffMs: 1,
    });
    expect(ranges).toHaveLength(6);
    // serve replaces the shared variable, and afterEach closes only the server it holds then.
    server.close();
    const never = await serve(gone);
    expect(await failureOf(never, { firstBackoffMs: 1 })).toMatchObject({ code: 'ECONNRESET' });
    // Nothing ever arrived here, so the lower limit holds: one attempt and three retries.
    expect(ranges).toHaveLength(6 + 4);
  });

  test('keeps what is there when the host is overloaded', async () => {
    const partial = `${destination}.tmp`;
    writeFileSync(partial, 'kept');
    expect(await failureOf(await serve(status(503)))).toMatchObject({ statusCode: 503 });
    // A 503 is not retried within the call, hence the single request, yet it counts as passing and
    // spares the partial file.
    expect([ranges.length, readFileSync(partial, 'utf8')]).toEqual([1, 'kept']);
  });

  test('starts anew when what was left is of another version of the file', async () => {
    // Five foreign bytes plus the rest from offset 5 have the right length, so only the digest
    // reveals the mixture. As the start came from an earlier call, the mismatch earns one fresh
    // attempt without a range.
    writeFileSync(`${destination}.tmp`, 'other');
    await downloadFile(await serve(rest, whole), destination, { sha256 });
    expect(ranges).toEqual(['bytes=5-', undefined]);
  });

  test.each([
    ['an HTTP status', status(404), {}, { message: 'HTTP 404', isHttpError: true, statusCode: 404 }],
    [
      'a wrong digest',
      whole,
      { sha256: '0'.repeat(64) },
      { code: 'ERR_CHECKSUM_MISMATCH', message: expect.stringContaining('Download failed integrity check') },
    ],
  ])('is over at once for %s, and leaves nothing', async (_, answer, options, expected) => {
    // An empty partial file counts as no leftover: no range is sent, and a wrong digest earns no
    // second attempt. It also gives the 404 case something to remove.
    writeFileSync(`${destination}.tmp`, '');
    expect(await failureOf(await serve(answer), options)).toMatchObject(expected);
    expect(ranges).toHaveLength(1);
    expect(readdirSync(folder)).toEqual([]);
  });

  test('gives up after its retries when the body stays too short', async () => {
    // No length is announced, so expectedSize supplies the total of 9. The retry asks from byte 5
    // but gets a 200, so the file is rewritten and the message still says 5, not 10.
    const short: Answer = (_, response) => response.writeHead(200).end('short');
    expect(await failureOf(await serve(short), { maxRetries: 1, expectedSize: 9 })).toMatchObject({
      code: 'ERR_DOWNLOAD_INCOMPLETE',
      message: 'Download incomplete: received 5 of 9 bytes',
    });
    expect(ranges).toEqual([undefined, 'bytes=5-']);
  });

  test('ends when it is cancelled, in the middle or before it began', async () => {
    const url = await serve(half(() => undefined));
    const cancelled = { message: 'Download cancelled', isAbort: true };
    // The signal fires after half the content has arrived. Whatever error the abort raises is
    // reported as a cancellation, and the partial file is removed.
    expect(await failureOf(url, { signal: AbortSignal.timeout(200) })).toMatchObject(cancelled);
    expect(readdirSync(folder)).toEqual([]);
    writeFileSync(`${destination}.tmp`, 'kept');
    // A signal that is already aborted ends the call before any request or file access, so what an
    // earlier download left survives.
    expect(await failureOf(url, { signal: AbortSignal.abort() })).toMatchObject(cancelled);
    expect([ranges.length, existsSync(`${destination}.tmp`)]).toEqual([1, true]);
  });
});

test('what is fetched unasked waits for a network, but not for a file that is gone', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Shaped like a failed fetch: the outer error has no code, and the one that tells the reason is
  // its cause.
  const noNetwork = () =>
    Promise.reject(
      new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ENOTFOUND' }) }),
    );
  const gone = () => Promise.reject(new DownloadError('404', { isHttpError: true, statusCode: 404 }));
  // Once the listed attempts are used up, the next call succeeds. A final failure is turned into
  // text so that both outcomes can be compared in one array.
  const outcomeAfter = (...attempts: Array<() => Promise<string>>) =>
    whenPossible(() => attempts.shift()?.() ?? Promise.resolve('fetched')).catch(String);
  const outcomes = Promise.all([outcomeAfter(...Array(9).fill(noNetwork)), outcomeAfter(noNetwork, gone)]);
  // The outcomes are awaited only after the fake clock has moved, since the waits between attempts
  // would otherwise never end. One hour has to be enough for nine failures.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(await outcomes).toEqual(['fetched', 'Error: 404']);
});

describe('the folder of downloads', () => {
  test('loses only old leftovers', async () => {
    const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000);
    // The ages lie an hour on either side of the 24-hour limit, and the last name is old but lacks
    // the exact ending.
    const entries: Array<[string, number]> = [
      ['old.bin.tmp', 25],
      ['young.bin.tmp', 23],
      ['old.bin.tmpx', 25],
    ];
    for (const [name, age] of entries) {
      writeFileSync(join(folder, name), '');
      utimesSync(join(folder, name), hoursAgo(age), hoursAgo(age));
    }
    const unpacked = join(folder, 'temp-extract-123');
    mkdirSync(unpacked);
    writeFileSync(join(unpacked, 'file'), '');
    // Set after the file is written, because adding an entry renews the folder's own modification
    // time.
    utimesSync(unpacked, hoursAgo(25), hoursAgo(25));
    await cleanupStaleDownloads(folder, silentLogger);
    expect(readdirSync(folder).sort()).toEqual(['old.bin.tmpx', 'young.bin.tmp']);
    await cleanupStaleDownloads(join(folder, 'missing'), silentLogger);
  });

  test('refuses a file below nine tenths of its size', async () => {
    writeFileSync(destination, '');
    // Extends the empty file to exactly nine tenths of 10,000,000, which is still accepted; one
    // byte less is refused. Both sizes round to 9MB, so the message shows the same number twice.
    truncateSync(destination, 9_000_000);
    expect(await validateFileSize(destination, 10_000_000)).toBe(9_000_000);
    truncateSync(destination, 8_999_999);
    await expect(validateFileSize(destination, 10_000_000)).rejects.toMatchObject({
      code: 'ERR_FILE_TOO_SMALL',
      message: 'Download appears corrupted: file is 9MB, expected at least 9MB',
    });
    expect(existsSync(destination)).toBe(false);
  });

  test('has enough space where that cannot be told', async () => {
    // statfs fails on a missing folder, which takes the branch that reports enough room.
    expect(await checkDiskSpace(join(folder, 'missing'), 1)).toMatchObject({ ok: true });
    expect(await checkDiskSpace(folder, Number.MAX_SAFE_INTEGER)).toMatchObject({ ok: false });
  });
});

// In each case the leftover is at least as long as the file, so the range starts at or beyond its
// end and the host answers 416. With a digest, that alone decides; without one, the size must
// equal the number after the slash, so 200,001 against 200,000 is thrown away. The undefined range
// is the fresh request that follows.
test.each([
  ['whole by its digest is kept', content, { sha256 }, ['bytes=200000-']],
  ['whole by its size is kept', content, {}, ['bytes=200000-']],
  ['wrong is fetched anew', Buffer.alloc(content.length), { sha256 }, ['bytes=200000-', undefined]],
  ['too long is fetched anew', Buffer.alloc(200_001), {}, ['bytes=200001-', undefined]],
])('a file to which the host has nothing to add, and that is %s', async (_, left, options, asked) => {
  const nothingMore: Answer = (_, response) =>
    response.writeHead(416, { 'Content-Range': `bytes */${content.length}` }).end();
  writeFileSync(`${destination}.tmp`, left);
  await downloadFile(await serve(nothingMore, whole), destination, options);
  expect([readFileSync(destination).equals(content), ranges]).toEqual([true, asked]);
});
