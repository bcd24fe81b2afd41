/*
 * Connects the windows to the downloader and turns its failures into answers instead of
 * rejections. Two collections carry the state: `running` maps an id to what aborts that download,
 * and `handedOut` keeps the paths of finished files until a window deletes them. The function that
 * registration returns removes what is left there, so it has to run once the work has stopped, or
 * a file that arrives later is missed.
 */
import { realpath, rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { urlDownloadMembers } from '../../../shared/bridge/audioFiles.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { getSafeTempDir } from '../../core/processes/safeTempDir.ts';
import { fileFailure } from '../fileFailure.ts';
import { onFirstUse } from '../onFirstUse.ts';
import type { DownloadWatch } from './downloads.ts';
import type { DownloaderNeeds } from './urlAudioDownloader.ts';

const LONGEST_ADDRESS = 2048;

const isOurs = (path: string): boolean => /^orvane-(url|diarize)-/.test(basename(path));

/** It is the real file that counts: a link under one of our names may lead anywhere. */
async function deleteTempFile(path: unknown): Promise<IpcResult> {
  if (typeof path !== 'string') return { success: false, error: 'Invalid file path' };
  // The name is tested before the disk is touched, and again below on the resolved file. A path
  // that does not exist makes `realpath` reject, which the channel turns into an answer.
  const file = isOurs(path) && (await realpath(path));
  // The temporary folder is resolved too, since it may itself sit behind a link and would then
  // never equal the resolved parent.
  if (!file || !isOurs(file) || dirname(file) !== (await realpath(getSafeTempDir()))) {
    return { success: false, error: 'Not a Orvane temp file' };
  }
  await rm(file);
  return { success: true };
}

/** Answers how to remove, at the application's end, the downloads that no window has deleted. */
export function registerUrlChannels(hub: Hub, needs: DownloaderNeeds): () => Promise<unknown> {
  const { work, logger } = needs;
  const running = new Map<string, AbortController>();
  const handedOut = new Set<string>();
  let unnamed = 0;
  const downloader = onFirstUse(async () =>
    (await import('./urlAudioDownloader.ts')).createUrlAudioDownloader(needs),
  );

  async function download(address: string, watch: DownloadWatch) {
    try {
      const result = await (await downloader())(address, watch);
      handedOut.add(result.tempPath);
      return { success: true as const, ...result };
    } catch (failure) {
      const answer = { code: 'DOWNLOAD_FAILED', ...fileFailure(failure) };
      const { error, code } = answer;
      // The message for an invalid address quotes that address, so it is cut out before logging.
      if (code !== 'DOWNLOAD_CANCELLED')
        logger.error('URL audio download error', code, error.replace(address, '…'));
      return answer;
    }
  }

  hub.handle(urlDownloadMembers, {
    async downloadUrlAudio(window, address, givenId) {
      if (typeof address !== 'string' || address.length > LONGEST_ADDRESS) {
        return { success: false, error: 'Invalid URL', code: 'INVALID_URL' };
      }
      const downloadId = (typeof givenId === 'string' && givenId) || `dl-${++unnamed}`;
      const cancel = new AbortController();
      const onProgress: DownloadWatch['onProgress'] = (progress) =>
        hub.push.to(window, 'onUrlDownloadProgress', { ...progress, downloadId });
      running.set(downloadId, cancel);
      const answer = await work.run((signal) => download(address, { signal, onProgress }), cancel.signal);
      // A newer download may have taken the same id meanwhile; its entry must stay, or it could no
      // longer be cancelled.
      if (running.get(downloadId) === cancel) running.delete(downloadId);
      return answer;
    },

    cancelUrlDownload(_window, downloadId) {
      const named = typeof downloadId === 'string' && downloadId !== '';
      const cancelled = [...running].filter(([id]) => !named || id === downloadId);
      for (const [id, cancel] of cancelled) {
        running.delete(id);
        cancel.abort();
      }
      return { success: cancelled.length > 0 };
    },

    async deleteTempFile(_window, path) {
      const answer = await deleteTempFile(path).catch((failure) => {
        logger.warn('Failed to delete temp file', { error: messageOf(failure) });
        return { success: false, error: messageOf(failure) };
      });
      // A path whose deletion failed stays listed and is tried again at the end.
      if (answer.success) handedOut.delete(path);
      return answer;
    },
  });
  // The set is read when this runs, not at registration. `force` ignores files that are already
  // gone, and one failure does not hold up the rest.
  return () => Promise.allSettled([...handedOut].map((path) => rm(path, { force: true })));
}
