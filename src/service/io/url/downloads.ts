import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { codedError } from '../../../shared/codedError.ts';
import { getSafeTempDir } from '../../core/processes/safeTempDir.ts';

export interface DownloadResult {
  /** Belongs to the caller, who deletes it. */
  tempPath: string;
  title: string;
  durationSeconds: number | null;
  sizeBytes: number;
}

export interface DownloadProgress {
  stage: 'resolving' | 'downloading' | 'ready';
  /** 100 only when it is ready. */
  percent: number;
  title?: string;
}

/** How the caller follows one download, and ends it. */
export interface DownloadWatch {
  signal: AbortSignal;
  onProgress(progress: DownloadProgress): void;
}

type DownloadErrorCode =
  | 'INVALID_URL'
  | 'PLAYLIST_URL'
  | 'SSRF_BLOCKED'
  | 'CONTENT_TYPE_INVALID'
  | 'FILE_TOO_LARGE'
  | 'VIDEO_UNAVAILABLE'
  | 'YOUTUBE_BLOCKED'
  | 'DOWNLOAD_CANCELLED'
  | 'DOWNLOAD_FAILED';

export const MAX_DOWNLOAD_BYTES = 500 << 20;

export const downloadError = (code: DownloadErrorCode, message: string) => codedError(message, { code });
export const downloadFailed = (message: string) => downloadError('DOWNLOAD_FAILED', message);
export const tooLarge = () =>
  downloadError('FILE_TOO_LARGE', 'File too large. Maximum download size is 500 MB.');

/** Others can write to that folder, so the name cannot be guessed. */
export const newDownloadPath = (extension: string): string =>
  join(getSafeTempDir(), `orvane-url-${Date.now()}-${randomBytes(8).toString('hex')}.${extension}`);

/** Tells of each whole percent once. */
export function risingPercent({ onProgress }: DownloadWatch, title: string): (percent: number) => void {
  let told = 0;
  return (reached) => {
    const percent = Math.min(99, Math.round(reached));
    if (percent <= told) return;
    told = percent;
    onProgress({ stage: 'downloading', percent, title });
  };
}
