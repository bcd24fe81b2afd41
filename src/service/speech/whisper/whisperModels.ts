import { existsSync, statSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type {
  ModelsDeletedResult,
  WhisperModelDeleteResult,
  WhisperModelResult,
  WhisperModelsListResult,
} from '../../../shared/bridge/localSpeechRecords.ts';
import { whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import type { Logger } from '../../../shared/logger.ts';
import { requireDiskSpace, validateFileSize } from '../../core/network/downloads/downloadFolder.ts';
import { getModelsDirForService } from '../models/modelDirectories.ts';
import { freedSpace, installedModel, mebibytes, missingModel } from '../models/modelRecords.ts';
import { type ModelDownloadHost, OneDownload, type OnModelProgress } from '../models/oneDownload.ts';

/** Free space that a download asks for, as a multiple of its size. */
const SPACE_RESERVE = 1.2;

const getValidModelNames = (): string[] => Object.keys(whisperModels);

/** The whisper model files on this machine, and the one download that may run. */
export class WhisperModels {
  readonly #logger: Logger;
  readonly #download: OneDownload;

  constructor(host: ModelDownloadHost) {
    this.#logger = host.logger;
    this.#download = new OneDownload(host);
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
    return { ...(await this.#fileOf(name)), ...this.#download.statusOf(name) };
  }

  async listWhisperModels(): Promise<WhisperModelsListResult> {
    const models = await Promise.all(getValidModelNames().map((name) => this.checkModelStatus(name)));
    return { models, cache_dir: this.getModelsDir(), success: true };
  }

  async downloadWhisperModel(name: string, onProgress?: OnModelProgress): Promise<WhisperModelResult> {
    const entry = entryOf(name);
    const path = this.getModelPath(name);
    if (!existsSync(path)) {
      await this.#download.run(name, onProgress, async (download) => {
        const space = entry.expectedSizeBytes * SPACE_RESERVE;
        await requireDiskSpace(this.getModelsDir(), space, ' to download model');
        await download.fetch(entry, path);
        await validateFileSize(path, entry.expectedSizeBytes);
      });
    }
    return this.#fileOf(name);
  }

  cancelDownload(): ReturnType<OneDownload['cancel']> {
    return this.#download.cancel();
  }

  async deleteWhisperModel(name: string): Promise<WhisperModelDeleteResult> {
    const path = this.getModelPath(name);
    if (!existsSync(path)) return { model: name, deleted: false, error: 'Model not found', success: false };
    const freed = (await stat(path)).size;
    await rm(path);
    return { model: name, deleted: true, ...freedSpace(freed), success: true };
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
        this.#logger.debug('A model could not be deleted', { name, error: String(failure) }, 'whisper');
      }
    }
    const freed = sizes.reduce((sum, size) => sum + size, 0);
    return { success: true, deleted_count: sizes.length, ...freedSpace(freed) };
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
    return size === null ? missingModel(name) : installedModel(name, path, size);
  }
}

function entryOf(name: string) {
  const entry = Object.hasOwn(whisperModels, name) ? whisperModels[name] : undefined;
  if (entry) return entry;
  throw new Error(`Invalid model name: ${name}. Valid models: ${getValidModelNames().join(', ')}`);
}
