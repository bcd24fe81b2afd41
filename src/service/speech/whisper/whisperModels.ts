import { existsSync, statSync } from 'node:fs';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type {
  ModelsDeletedResult,
  WhisperDownloadProgressData,
  WhisperModelDeleteResult,
  WhisperModelResult,
  WhisperModelsListResult,
} from '../../../shared/bridge/localSpeechRecords.ts';
import { whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import { createDownloadInProgressError, DownloadError } from '../downloads/downloadError.ts';
import { downloadFile } from '../downloads/downloadFile.ts';
import { checkDiskSpace, validateFileSize } from '../downloads/downloadFolder.ts';
import { onDownloadHost } from '../downloads/downloadHost.ts';
import { getModelsDirForService } from '../models/modelDirectories.ts';

const MEBIBYTE = 1_048_576;
const MEGABYTE = 1_000_000;
/** Free space that a download asks for, as a multiple of its size. */
const SPACE_RESERVE = 1.2;

interface RunningDownload {
  model: string;
  cancelling: AbortController;
  percentage: number;
  downloadedBytes: number;
  totalBytes: number;
}

interface WhisperModelsNeeds {
  logger: Logger;
  fetch?: typeof fetch;
}

export const getValidModelNames = (): string[] => Object.keys(whisperModels);

/** The whisper model files on this machine, and the one download that may run. */
export class WhisperModels {
  readonly #needs: WhisperModelsNeeds;
  #download: RunningDownload | null = null;

  constructor(needs: WhisperModelsNeeds) {
    this.#needs = needs;
  }

  getModelsDir(): string {
    return getModelsDirForService('whisper');
  }

  /** The only way from a name to a path, so that no text of a caller ever becomes a part of one. */
  getModelPath(name: string): string {
    return join(this.getModelsDir(), entryOf(name).fileName);
  }

  isModelDownloaded(name: string): boolean {
    return existsSync(this.getModelPath(name));
  }

  async checkModelStatus(name: string): Promise<WhisperModelResult> {
    const download = this.#download?.model === name ? this.#download : null;
    return {
      ...(await this.#fileOf(name)),
      isDownloading: download !== null,
      isInstalling: false,
      downloadProgress: download?.percentage ?? 0,
      downloadedBytes: download?.downloadedBytes ?? 0,
      totalBytes: download?.totalBytes ?? 0,
    };
  }

  async listWhisperModels(): Promise<WhisperModelsListResult> {
    const models = await Promise.all(getValidModelNames().map((name) => this.checkModelStatus(name)));
    return { models, cache_dir: this.getModelsDir(), success: true };
  }

  async downloadWhisperModel(
    name: string,
    onProgress: (event: WhisperDownloadProgressData) => void = () => undefined,
  ): Promise<WhisperModelResult> {
    const { downloadUrl, sha256, expectedSizeBytes } = entryOf(name);
    const path = this.getModelPath(name);
    if (existsSync(path)) return this.#fileOf(name);
    if (this.#download) throw createDownloadInProgressError(name, this.#download.model);

    const download: RunningDownload = {
      model: name,
      cancelling: new AbortController(),
      percentage: 0,
      downloadedBytes: 0,
      totalBytes: 0,
    };
    this.#download = download;
    try {
      await this.#reserveSpace(expectedSizeBytes * SPACE_RESERVE);
      const { logger, fetch } = this.#needs;
      await downloadFile(onDownloadHost(downloadUrl), path, {
        logger,
        ...(fetch && { fetch }),
        signal: download.cancelling.signal,
        // The size in the registry is rounded; the digest decides whether the file is whole.
        sha256,
        onProgress: (downloaded, total) => {
          const percentage = total > 0 ? Math.round((downloaded / total) * 100) : 0;
          Object.assign(download, { percentage, downloadedBytes: downloaded, totalBytes: total });
          onProgress({
            type: 'progress',
            model: name,
            downloaded_bytes: downloaded,
            total_bytes: total,
            percentage,
          });
        },
      });
      await validateFileSize(path, expectedSizeBytes);
      onProgress({ type: 'complete', model: name, percentage: 100 });
      return await this.#fileOf(name);
    } catch (failure) {
      if (!(failure instanceof DownloadError && failure.isAbort)) throw failure;
      throw new DownloadError('Download interrupted by user', { code: 'DOWNLOAD_CANCELLED' });
    } finally {
      this.#download = null;
    }
  }

  cancelDownload(): IpcResult & { message?: string } {
    if (!this.#download) return { success: false, error: 'No active download to cancel' };
    this.#download.cancelling.abort();
    return { success: true, message: 'Download cancelled' };
  }

  async deleteWhisperModel(name: string): Promise<WhisperModelDeleteResult> {
    const path = this.getModelPath(name);
    if (!existsSync(path)) return { model: name, deleted: false, error: 'Model not found', success: false };
    const freed = (await stat(path)).size;
    await rm(path);
    return { model: name, deleted: true, freed_bytes: freed, freed_mb: mebibytes(freed), success: true };
  }

  /** Also models that the registry does not know. */
  async deleteAllWhisperModels(): Promise<ModelsDeletedResult> {
    const folder = this.getModelsDir();
    let names: string[] = [];
    try {
      names = await readdir(folder);
    } catch (failure) {
      const { code, message } = failure as NodeJS.ErrnoException;
      if (code !== 'ENOENT') return { success: false, error: message };
    }
    const sizes: number[] = [];
    for (const name of names.filter((name) => name.endsWith('.bin'))) {
      try {
        const path = join(folder, name);
        const { size } = await stat(path);
        await rm(path);
        sizes.push(size);
      } catch (failure) {
        this.#needs.logger.debug('A model could not be deleted', { name, error: String(failure) }, 'whisper');
      }
    }
    const freed = sizes.reduce((sum, size) => sum + size, 0);
    return { success: true, deleted_count: sizes.length, freed_bytes: freed, freed_mb: mebibytes(freed) };
  }

  /** Files on disk by their stem, which is not the registry's name. */
  async installedFiles(): Promise<string[]> {
    const names = await readdir(this.getModelsDir()).catch(() => []);
    return names
      .filter((name) => name.startsWith('ggml-') && name.endsWith('.bin'))
      .map((name) => basename(name, '.bin').replace('ggml-', ''));
  }

  /** The registry's models on disk, with their sizes, for the log. */
  describeDownloaded(): Array<{ name: string; size: string }> {
    return getValidModelNames().flatMap((name) => {
      const file = statSync(this.getModelPath(name), { throwIfNoEntry: false });
      return file ? [{ name, size: `${mebibytes(file.size)}MB` }] : [];
    });
  }

  async #fileOf(name: string): Promise<WhisperModelResult> {
    const path = this.getModelPath(name);
    const size = await stat(path).then(
      (file) => file.size,
      () => null,
    );
    if (size === null) return { model: name, downloaded: false, success: true };
    return {
      model: name,
      downloaded: true,
      path,
      size_bytes: size,
      size_mb: mebibytes(size),
      success: true,
    };
  }

  async #reserveSpace(bytes: number): Promise<void> {
    const folder = this.getModelsDir();
    await mkdir(folder, { recursive: true });
    const { ok, availableBytes } = await checkDiskSpace(folder, bytes);
    if (ok) return;
    const [needed, available] = [bytes, availableBytes].map((size) => Math.round(size / MEGABYTE));
    throw new Error(
      `Not enough disk space to download model. Need ~${needed}MB, only ${available}MB available.`,
    );
  }
}

function entryOf(name: string) {
  const entry = Object.hasOwn(whisperModels, name) ? whisperModels[name] : undefined;
  if (entry) return entry;
  throw new Error(`Invalid model name: ${name}. Valid models: ${getValidModelNames().join(', ')}`);
}

const mebibytes = (bytes: number) => Math.round(bytes / MEBIBYTE);
