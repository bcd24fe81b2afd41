/*
 * Checks a pasted address, picks the video site path or the direct path by its host name, and
 * gives both the same ending. `createUrlAudioDownloader` fixes the shared parts once, and the
 * function it returns serves one download per call. The ready report goes out only when the file
 * is complete.
 */
import type { Logger } from '../../../shared/logger.ts';
import { YOUTUBE_HOSTS } from '../../../shared/speech/videoSite.ts';
import type { RunningWork } from '../runningWork.ts';
import { downloadDirect } from './directDownload.ts';
import { type DownloadResult, type DownloadWatch, downloadError } from './downloads.ts';
import { type Network, systemNetwork } from './publicRequest.ts';
import { downloadYouTube } from './videoSiteDownload.ts';
import { YtDlpCopy } from './ytDlpCopy.ts';

export interface DownloaderNeeds {
  work: RunningWork;
  logger: Logger;
  network?: Network;
  ytDlp?: YtDlpCopy;
}

/**
 * Lets http through as well, because a video address only has to yield its id; `publicRequest`
 * holds direct downloads to https.
 */
function parseAddress(address: string): URL {
  if (!URL.canParse(address))
    throw downloadError('INVALID_URL', address ? `Invalid URL: ${address}` : 'Invalid URL');
  const url = new URL(address);
  if (!['https:', 'http:'].includes(url.protocol))
    throw downloadError('INVALID_URL', `Unsupported protocol: ${url.protocol}`);
  return url;
}

/** Turns a pasted address into a file in the temporary folder. */
export function createUrlAudioDownloader({
  work,
  logger,
  network = systemNetwork(),
  ytDlp = new YtDlpCopy({ logger }),
}: DownloaderNeeds) {
  async function fromVideoSite(url: URL, watch: DownloadWatch): Promise<DownloadResult> {
    const result = await downloadYouTube(url.href, watch, ytDlp);
    // Starts only after a download that succeeded, and is not awaited, so the file is handed over
    // without waiting for the update.
    void work.run((signal) => ytDlp.update(signal));
    return result;
  }

  return async function download(address: string, watch: DownloadWatch): Promise<DownloadResult> {
    const url = parseAddress(address);
    const kind = YOUTUBE_HOSTS.has(url.hostname) ? 'youtube' : 'direct';
    // The rest of an address may hold a password or a signature.
    logger.debug('URL audio download starting', { host: url.host, path: url.pathname, kind });
    try {
      const result = await (kind === 'direct'
        ? downloadDirect(url, watch, network)
        : fromVideoSite(url, watch));
      watch.onProgress({ stage: 'ready', percent: 100, title: result.title });
      return result;
    } catch (failure) {
      // An abort surfaces as the error of whatever step it broke, so the signal decides: after a
      // cancel, every failure gets the one code that the channels leave out of the error log.
      throw watch.signal.aborted ? downloadError('DOWNLOAD_CANCELLED', 'Download cancelled') : failure;
    }
  };
}
