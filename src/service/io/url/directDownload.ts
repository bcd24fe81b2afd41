/*
 * Downloads an audio or video file from a public address into a new temporary file. downloadDirect
 * first probes with HEAD, following redirects to the final address, then sends a GET there and
 * streams its body to disk. Type and size are checked on both answers where possible, as a server
 * may treat the two requests differently. The redirect count travels in the Hop through both
 * phases, so they share one limit.
 */
import { open, rm } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { attempt } from '../../../shared/attempt.ts';
import { detailsOf } from '../../../shared/codedError.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  type DownloadResult,
  type DownloadWatch,
  downloadError,
  downloadFailed,
  MAX_DOWNLOAD_BYTES,
  newDownloadPath,
  risingPercent,
  tooLarge,
} from './downloads.ts';
import { assertAllowed, type Network, publicRequest } from './publicRequest.ts';

const MAX_REDIRECTS = 3;

/** Where a download has been led so far. */
interface Hop {
  url: URL;
  redirects: number;
}

export function deriveTitleAndExt(path: string): { title: string; extension: string } {
  // The path /a/My_talk-1.mp3 gives the title "My talk 1" and extension mp3. An ending must have
  // two to five letters or digits, so clip.x keeps its whole name and gets the extension audio.
  const [, name, extension = 'audio'] =
    /^(.*?)(?:\.([a-z\d]{2,5}))?$/i.exec(path.split('/').at(-1) ?? '') ?? [];
  const written = name || 'audio';
  // decodeURIComponent throws on a malformed percent sequence; the name then stays as written.
  return { title: attempt(() => decodeURIComponent(written), written).replace(/[_-]+/g, ' '), extension };
}

/** Null for an answer that is no redirect. */
function nextHop(
  { statusCode = 0, headers: { location } }: IncomingMessage,
  { url, redirects }: Hop,
): Hop | null {
  if (statusCode < 300 || statusCode > 399 || !location) return null;
  // The count is that of redirects already followed, so three are taken and the fourth throws.
  if (redirects >= MAX_REDIRECTS) throw downloadFailed('Too many redirects');
  // Tested first so that a bad address gets its own code instead of the URL constructor's
  // TypeError. A relative location is resolved against the current address.
  if (!URL.canParse(location, url.href)) throw downloadError('INVALID_URL', 'Invalid redirect URL');
  return { url: new URL(location, url), redirects: redirects + 1 };
}

/** Answers the announced length; 0 where there is none. */
function acceptAudio({ headers }: IncomingMessage): number {
  const type = (headers['content-type'] ?? '').toLowerCase();
  if (!/^(audio|video)\//.test(type)) {
    throw downloadError(
      'CONTENT_TYPE_INVALID',
      `URL does not point to an audio file (content-type: ${type})`,
    );
  }
  // A missing or unreadable length becomes NaN or 0 and ends as 0, which passes here; streamToFile
  // still counts the bytes.
  const length = Number(headers['content-length']) || 0;
  if (length > MAX_DOWNLOAD_BYTES) throw tooLarge();
  return length;
}

/** Refuses a page or a huge file before it is asked for. A server that takes no HEAD is left to the GET. */
async function probe(hop: Hop, signal: AbortSignal, network: Network): Promise<Hop & { length: number }> {
  assertAllowed(hop.url, network);
  // Behind a proxy no HEAD is sent, so redirects, type and size are first seen on the GET.
  if (network.proxyFor(hop.url.hostname)) return { ...hop, length: 0 };
  const answer = await publicRequest('HEAD', hop.url, signal, network).catch((failure) => {
    // A cancel or a blocked address ends the download. Any other failure leaves answer undefined,
    // and the GET decides.
    if (signal.aborted || detailsOf(failure).code === 'SSRF_BLOCKED') throw failure;
  });
  // Only the status and headers are needed, and they stay readable after the connection is
  // dropped.
  answer?.destroy();
  const next = answer && nextHop(answer, hop);
  // Goes through probe again so that assertAllowed sees each new address before it is asked.
  if (next) return probe(next, signal, network);
  // A status such as 405 says nothing about the file, so its headers are not judged.
  const isFound = answer && Math.floor((answer.statusCode ?? 0) / 100) === 2;
  return { ...hop, length: isFound ? acceptAudio(answer) : 0 };
}

/** Never holds the body in memory, and leaves no part of a file. Answers its size. */
async function streamToFile(
  body: IncomingMessage,
  path: string,
  { patienceMs }: Network,
  onReceived: (bytes: number) => void,
): Promise<number> {
  // The wx flag fails if the path already exists. Opening stays outside the try, so that failure
  // never removes a file this call did not create.
  const file = await open(path, 'wx', 0o600);
  // Limits the wait between two pieces, not the whole download: each piece restarts the timer.
  // Destroying the body with an error makes the loop below throw.
  const stall = setTimeout(() => body.destroy(new Error('Download stalled')), patienceMs);
  let received = 0;
  try {
    for await (const piece of body) {
      stall.refresh();
      received += piece.length;
      // Counted before writing, because the announced length may be missing or wrong.
      if (received > MAX_DOWNLOAD_BYTES) throw tooLarge();
      // On an open handle writeFile goes on from the current position, so pieces follow one
      // another. Awaiting it keeps the network from outrunning the disk.
      await file.writeFile(piece);
      onReceived(received);
    }
    await file.close();
    return received;
  } catch (failure) {
    // The file is removed even if closing it fails.
    await file.close().finally(() => rm(path, { force: true }));
    // The size error keeps its own code; others, a stall included, become a general download
    // failure.
    throw received > MAX_DOWNLOAD_BYTES ? failure : downloadFailed(messageOf(failure) || 'Download failed');
  } finally {
    clearTimeout(stall);
  }
}

/** Fetches an address that points straight at a public audio or video file. */
export async function downloadDirect(
  url: URL,
  watch: DownloadWatch,
  network: Network,
  redirects = 0,
): Promise<DownloadResult> {
  const { signal, onProgress } = watch;
  onProgress({ stage: 'resolving', percent: 0 });
  const hop = await probe({ url, redirects }, signal, network);
  const { title, extension } = deriveTitleAndExt(hop.url.pathname);
  onProgress({ stage: 'downloading', percent: 0, title });
  const answer = await publicRequest('GET', hop.url, signal, network);
  try {
    const next = nextHop(answer, hop);
    // The GET may still redirect where the HEAD did not, so the new address is probed from the
    // start with the count carried on. The promise is not awaited here, so this answer is
    // destroyed while the next download runs.
    if (next) return downloadDirect(next.url, watch, network, next.redirects);
    if (answer.statusCode !== 200) throw downloadFailed(`HTTP ${answer.statusCode}`);
    // The GET's own length comes first, then the one from the HEAD. If both are 0, no percentages
    // are reported.
    const total = acceptAudio(answer) || hop.length;
    const [tempPath, report] = [newDownloadPath(extension), risingPercent(watch, title)];
    // With 5,000,000 of 20,000,000 bytes received, 25 is reported.
    const sizeBytes = await streamToFile(
      answer,
      tempPath,
      network,
      (bytes) => total > 0 && report((bytes * 100) / total),
    );
    return { tempPath, title, durationSeconds: null, sizeBytes };
  } finally {
    answer.destroy();
  }
}
