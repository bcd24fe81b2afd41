import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import type { PublishedFile } from '../../../../shared/config/modelRegistry/publishedFiles.ts';
import type { IpcFailureMetadata } from '../../../../shared/ipcResult.ts';
import type { Logger } from '../../../../shared/logger.ts';
import { asDownloadError, createDownloadInProgressError, DownloadError } from './downloadError.ts';
import { downloadFile, sha256File } from './downloadFile.ts';
import { locateFile } from './locateFile.ts';

export interface DownloadHost {
  logger: Logger;
  fetch?: typeof fetch;
}

export interface CancelResult extends IpcFailureMetadata {
  success: boolean;
  message?: string;
}

interface FetchOptions {
  /** Hears of every change, about ten times a second. */
  onProgress?: (download: ModelDownload) => void;
  /** For one bar over several files: the bytes of those before this one, and of all. */
  partOf?: { before: number; total: number };
}

/** One model on its way to the disk, of one file or several. */
export class ModelDownload {
  readonly model: string;
  readonly cancelling = new AbortController();
  phase: 'downloading' | 'installing' = 'downloading';
  downloadedBytes = 0;
  /** 0 while unknown. */
  totalBytes = 0;
  /** The room on the disk that it asked for. */
  reservedBytes = 0;
  readonly #host: DownloadHost;

  constructor(model: string, host: DownloadHost) {
    this.model = model;
    this.#host = host;
  }

  /** From 0 to 100, not rounded. */
  get progress(): number {
    if (this.phase === 'installing') return 100;
    return this.totalBytes > 0 ? (this.downloadedBytes / this.totalBytes) * 100 : 0;
  }

  /** A file that lies there already with the right digest, as an interrupted installation leaves it, is kept. */
  async fetch(file: PublishedFile, path: string, { onProgress, partOf }: FetchOptions = {}): Promise<void> {
    const { logger, fetch } = this.#host;
    const { url, sha256 } = await locateFile(file, fetch).catch((failure) =>
      Promise.reject(asDownloadError(failure)),
    );
    if (sha256 && existsSync(path)) {
      if ((await sha256File(path)) === sha256) return;
      await rm(path);
    }
    await downloadFile(url, path, {
      logger,
      signal: this.cancelling.signal,
      ...(fetch && { fetch }),
      ...(sha256 && { sha256 }),
      onProgress: (received, size) => {
        this.totalBytes = partOf?.total ?? size;
        this.downloadedBytes = partOf
          ? Math.max(this.downloadedBytes, Math.min(partOf.before + received, partOf.total))
          : received;
        onProgress?.(this);
      },
    });
  }

  /** From here on it cannot be cancelled. */
  beginInstalling(): void {
    if (this.cancelling.signal.aborted) throw new DownloadError('Download cancelled', { isAbort: true });
    this.phase = 'installing';
  }
}

/** The running downloads of one kind of model: speech, language, voice or embedding. */
export class DownloadManager {
  readonly #host: DownloadHost;
  readonly #sideBySide: boolean;
  readonly #running = new Map<string, ModelDownload>();

  /** One download runs at a time; `sideBySide` makes that one for each model. */
  constructor(host: DownloadHost, { sideBySide = false } = {}) {
    this.#host = host;
    this.#sideBySide = sideBySide;
  }

  /** Hands `install` a download to work with. Fails with the code `DOWNLOAD_IN_PROGRESS` or `DOWNLOAD_CANCELLED` too. */
  async run<Result>(model: string, install: (download: ModelDownload) => Promise<Result>): Promise<Result> {
    const rival = this.get(this.#sideBySide ? model : undefined);
    if (rival) throw createDownloadInProgressError(model, rival.model);
    const download = new ModelDownload(model, this.#host);
    this.#running.set(model, download);
    try {
      return await install(download);
    } catch (failure) {
      if (!(failure instanceof DownloadError && failure.isAbort)) throw failure;
      throw new DownloadError('Download interrupted by user', { code: 'DOWNLOAD_CANCELLED' });
    } finally {
      this.#running.delete(model);
    }
  }

  /** Without a model, whichever runs. */
  get(model?: string): ModelDownload | undefined {
    return model === undefined ? this.#running.values().next().value : this.#running.get(model);
  }

  cancel(model?: string): CancelResult {
    const download = this.get(model);
    if (!download) return { success: false, error: 'No active download to cancel' };
    if (download.phase === 'installing') {
      const error = 'Model installation cannot be cancelled once extraction has started';
      return { success: false, error, code: 'INSTALLATION_IN_PROGRESS' };
    }
    download.cancelling.abort();
    return { success: true, message: 'Download cancelled' };
  }

  /** The room that the running downloads asked for and have not filled yet. */
  get reservedBytes(): number {
    const open = [...this.#running.values()].map((one) =>
      Math.max(0, one.reservedBytes - one.downloadedBytes),
    );
    return open.reduce((sum, bytes) => sum + bytes, 0);
  }
}
