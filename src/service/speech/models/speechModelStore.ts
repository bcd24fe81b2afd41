import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  ModelsDeletedResult,
  WhisperDownloadProgressData,
  WhisperModelDeleteResult,
  WhisperModelResult,
  WhisperModelsListResult,
} from '../../../shared/bridge/localSpeechRecords.ts';
import type { DownloadedModelEntry } from '../../../shared/config/modelRegistry/modelEntries.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  type CancelResult,
  type DownloadHost,
  DownloadManager,
} from '../../core/network/downloads/downloadManager.ts';
import { getModelsDirForService } from './modelDirectories.ts';
import { freedSpace, installedModel, mebibytes, missingModel } from './modelRecords.ts';

export type OnModelProgress = (event: WhisperDownloadProgressData) => void;

export interface Installation<Entry> {
  id: string;
  entry: Entry;
  modelsFolder: string;
  /** Fetches the entry's file to a path. */
  fetchTo(path: string): Promise<void>;
  /** From here on it cannot be cancelled. */
  beginInstalling(): void;
  logger: Logger;
}

/** How the models of one speech engine lie on the disk. */
export interface ModelLayout<Entry> {
  engine: string;
  rows: Readonly<Record<string, Entry>>;
  /** How the refusal of an unknown id begins. */
  invalidId: string;
  /** The file or folder of a model. */
  nameOf(id: string, entry: Entry): string;
  /** Tells models, also those that no row knows, from whatever else lies among them. */
  isModel(name: string, isFolder: boolean): boolean;
  isComplete(path: string, id: string): boolean;
  sizeOf(path: string): number;
  /** True for a file in whose place another recogniser answers. */
  isStandIn?(path: string): boolean;
  install(installation: Installation<Entry>): Promise<void>;
}

/** The models of one speech engine on this machine, and the one download that may run. */
export class SpeechModelStore<Entry extends DownloadedModelEntry> {
  readonly #layout: ModelLayout<Entry>;
  readonly #logger: Logger;
  readonly #downloads: DownloadManager;

  constructor(layout: ModelLayout<Entry>, host: DownloadHost) {
    this.#layout = layout;
    this.#logger = host.logger;
    this.#downloads = new DownloadManager(host);
  }

  getModelsDir(): string {
    return getModelsDirForService(this.#layout.engine);
  }

  getValidModelNames(): string[] {
    return Object.keys(this.#layout.rows);
  }

  /** Fails for an id that no model has. */
  validateModelName(id: string): true {
    return this.#entryOf(id) && true;
  }

  /** The only way from an id to a path, so that no text of a caller ever becomes a part of one. */
  getModelPath(id: string): string {
    return join(this.getModelsDir(), this.#layout.nameOf(id, this.#entryOf(id)));
  }

  /** False for an id that no model has. */
  isModelDownloaded(id: string): boolean {
    return Object.hasOwn(this.#layout.rows, id) && this.#layout.isComplete(this.getModelPath(id), id);
  }

  async checkModelStatus(id: string): Promise<WhisperModelResult> {
    const download = this.#downloads.get(id);
    return {
      ...this.#onDisk(id),
      ...(this.#isStoodInFor(id) && { standIn: true }),
      isDownloading: download !== undefined,
      isInstalling: download?.phase === 'installing',
      downloadProgress: Math.round(download?.progress ?? 0),
      downloadedBytes: download?.downloadedBytes ?? 0,
      totalBytes: download?.totalBytes ?? 0,
    };
  }

  async listModels(): Promise<WhisperModelsListResult> {
    const models = await Promise.all(this.getValidModelNames().map((id) => this.checkModelStatus(id)));
    return { models, cache_dir: this.getModelsDir(), success: true };
  }

  async downloadModel(id: string, tell: OnModelProgress = () => undefined): Promise<WhisperModelResult> {
    const entry = this.#entryOf(id);
    if (this.isModelDownloaded(id) && !this.#isStoodInFor(id)) return this.#onDisk(id);
    await this.#downloads.run(id, (download) => {
      const onProgress = () => {
        const { progress, downloadedBytes: downloaded_bytes, totalBytes: total_bytes } = download;
        tell({
          type: 'progress',
          model: id,
          percentage: Math.round(progress),
          downloaded_bytes,
          total_bytes,
        });
      };
      return this.#layout.install({
        id,
        entry,
        modelsFolder: this.getModelsDir(),
        logger: this.#logger,
        fetchTo: (path) => download.fetch(entry, path, { onProgress }),
        beginInstalling: () => {
          download.beginInstalling();
          tell({ type: 'installing', model: id, percentage: 100 });
        },
      });
    });
    tell({ type: 'complete', model: id, percentage: 100 });
    return this.#onDisk(id);
  }

  cancelDownload(): CancelResult {
    return this.#downloads.cancel();
  }

  async deleteModel(id: string): Promise<WhisperModelDeleteResult> {
    const path = this.getModelPath(id);
    const refused = (error: string) => ({ model: id, deleted: false, error, success: false });
    if (!existsSync(path)) return refused('Model not found');
    try {
      return { model: id, deleted: true, ...freedSpace(await this.#remove(path)), success: true };
    } catch (failure) {
      return refused(messageOf(failure));
    }
  }

  /** Also models that no row knows. */
  async deleteAllModels(): Promise<ModelsDeletedResult> {
    const sizes: number[] = [];
    try {
      for (const name of await this.#namesOnDisk()) {
        await this.#remove(join(this.getModelsDir(), name)).then(
          (size) => sizes.push(size),
          (failure) =>
            this.#logger.debug('A model could not be deleted', { name, error: messageOf(failure) }),
        );
      }
    } catch (failure) {
      return { success: false, error: messageOf(failure) };
    }
    const freed = sizes.reduce((sum, size) => sum + size, 0);
    return { success: true, deleted_count: sizes.length, ...freedSpace(freed) };
  }

  /** The files or folders that hold a whole model, whether a row knows it or not. */
  async installedNames(): Promise<string[]> {
    const names = await this.#namesOnDisk().catch(() => []);
    return names.filter((name) => this.#layout.isComplete(join(this.getModelsDir(), name), name));
  }

  /** The known models on disk, with their sizes, for the log. */
  describeDownloaded(): Array<{ name: string; size: string }> {
    return this.getValidModelNames()
      .filter((id) => this.isModelDownloaded(id))
      .map((id) => ({ name: id, size: `${mebibytes(this.#layout.sizeOf(this.getModelPath(id)))}MB` }));
  }

  #entryOf(id: string): Entry {
    const { rows, invalidId } = this.#layout;
    const entry = Object.hasOwn(rows, id) ? rows[id] : undefined;
    if (entry) return entry;
    throw new Error(`${invalidId}: ${id}. Valid models: ${this.getValidModelNames().join(', ')}`);
  }

  #isStoodInFor(id: string): boolean {
    return this.isModelDownloaded(id) && this.#layout.isStandIn?.(this.getModelPath(id)) === true;
  }

  #onDisk(id: string): WhisperModelResult {
    const path = this.getModelPath(id);
    return this.isModelDownloaded(id)
      ? installedModel(id, path, this.#layout.sizeOf(path))
      : missingModel(id);
  }

  async #namesOnDisk(): Promise<string[]> {
    const folder = this.getModelsDir();
    const entries = existsSync(folder) ? await readdir(folder, { withFileTypes: true }) : [];
    return entries
      .filter((entry) => this.#layout.isModel(entry.name, entry.isDirectory()))
      .map(({ name }) => name);
  }

  /** Answers the bytes freed. */
  async #remove(path: string): Promise<number> {
    const size = this.#layout.sizeOf(path);
    await rm(path, { recursive: true });
    return size;
  }
}
