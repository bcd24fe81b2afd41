import type { WhisperDownloadProgressData } from '../../../shared/bridge/localSpeechRecords.ts';
import type { IpcFailureMetadata } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import { createDownloadInProgressError, DownloadError } from '../../core/network/downloads/downloadError.ts';
import { downloadFile } from '../../core/network/downloads/downloadFile.ts';
import { onDownloadHost } from '../../core/network/downloads/downloadHost.ts';

export type OnModelProgress = (event: WhisperDownloadProgressData) => void;

export interface ModelDownloadHost {
  logger: Logger;
  fetch?: typeof fetch;
}

interface CancelResult extends IpcFailureMetadata {
  success: boolean;
  message?: string;
}

const cancelled = () => new DownloadError('Download cancelled', { isAbort: true });

/** One model on its way to the disk. */
export class ModelDownload {
  readonly model: string;
  readonly cancelling = new AbortController();
  phase: 'progress' | 'installing' = 'progress';
  percentage = 0;
  downloadedBytes = 0;
  totalBytes = 0;
  readonly #host: ModelDownloadHost;
  readonly #onProgress: OnModelProgress;

  constructor(model: string, host: ModelDownloadHost, onProgress: OnModelProgress) {
    this.model = model;
    this.#host = host;
    this.#onProgress = onProgress;
  }

  /** The digest decides whether the file is whole: sizes in the registry are rounded. */
  async fetch({ downloadUrl, sha256 }: { downloadUrl: string; sha256: string }, path: string): Promise<void> {
    await downloadFile(onDownloadHost(downloadUrl), path, {
      ...this.#host,
      signal: this.cancelling.signal,
      sha256,
      onProgress: (downloaded, total) => {
        this.percentage = total > 0 ? Math.round((downloaded / total) * 100) : 0;
        this.downloadedBytes = downloaded;
        this.totalBytes = total;
        const [downloaded_bytes, total_bytes] = [downloaded, total];
        this.#tell('progress', { percentage: this.percentage, downloaded_bytes, total_bytes });
      },
    });
  }

  /** From here on it cannot be cancelled. */
  beginInstalling(): void {
    if (this.cancelling.signal.aborted) throw cancelled();
    this.phase = 'installing';
    this.percentage = 100;
    this.#tell('installing', { percentage: 100 });
  }

  complete(): void {
    this.#tell('complete', { percentage: 100 });
  }

  #tell(type: WhisperDownloadProgressData['type'], facts: Partial<WhisperDownloadProgressData>): void {
    this.#onProgress({ type, model: this.model, ...facts });
  }
}

/** The one download of a model that an engine allows at a time. */
export class OneDownload {
  readonly #host: ModelDownloadHost;
  #running: ModelDownload | null = null;

  constructor(host: ModelDownloadHost) {
    this.#host = host;
  }

  /** Hands `install` a download to work with, and tells of its end. */
  async run(
    model: string,
    onProgress: OnModelProgress | undefined,
    install: (download: ModelDownload) => Promise<void>,
  ): Promise<void> {
    if (this.#running) throw createDownloadInProgressError(model, this.#running.model);
    const download = new ModelDownload(model, this.#host, onProgress ?? (() => undefined));
    this.#running = download;
    try {
      await install(download);
      download.complete();
    } catch (failure) {
      if (!(failure instanceof DownloadError && failure.isAbort)) throw failure;
      throw new DownloadError('Download interrupted by user', { code: 'DOWNLOAD_CANCELLED' });
    } finally {
      this.#running = null;
    }
  }

  cancel(): CancelResult {
    if (!this.#running) return { success: false, error: 'No active download to cancel' };
    if (this.#running.phase === 'installing') {
      const error = 'Model installation cannot be cancelled once extraction has started';
      return { success: false, error, code: 'INSTALLATION_IN_PROGRESS' };
    }
    this.#running.cancelling.abort();
    return { success: true, message: 'Download cancelled' };
  }

  /** How far a model is, as its status tells it. */
  statusOf(model: string) {
    const download = this.#running?.model === model ? this.#running : null;
    return {
      isDownloading: download !== null,
      isInstalling: download?.phase === 'installing',
      downloadProgress: download?.percentage ?? 0,
      downloadedBytes: download?.downloadedBytes ?? 0,
      totalBytes: download?.totalBytes ?? 0,
    };
  }
}
