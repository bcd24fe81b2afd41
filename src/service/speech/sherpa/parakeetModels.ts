import { existsSync, statSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type {
  ModelsDeletedResult,
  ParakeetModelDeleteResult,
  ParakeetModelResult,
  ParakeetModelsListResult,
} from '../../../shared/bridge/localSpeechRecords.ts';
import type { SherpaModelEntry } from '../../../shared/config/modelRegistry/modelEntries.ts';
import { parakeetModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import type { Logger } from '../../../shared/logger.ts';
import { getRequiredModelFiles } from '../../../shared/speech/parakeetModelInfo.ts';
import { sha256File } from '../../core/network/downloads/downloadFile.ts';
import { requireDiskSpace } from '../../core/network/downloads/downloadFolder.ts';
import { getModelsDirForService } from '../models/modelDirectories.ts';
import { freedSpace, installedModel, mebibytes, missingModel } from '../models/modelRecords.ts';
import {
  type ModelDownload,
  type ModelDownloadHost,
  OneDownload,
  type OnModelProgress,
} from '../models/oneDownload.ts';
import { installModel } from './installModel.ts';

const MEGABYTE = 1_000_000;
/** Free space that a download asks for, as a multiple of its size: the archive and what it unpacks to. */
const SPACE_RESERVE = 2.5;

/** The sherpa models on this machine, a folder each, and the one download that may run. */
export class ParakeetModels {
  readonly #logger: Logger;
  readonly #download: OneDownload;

  constructor(host: ModelDownloadHost) {
    this.#logger = host.logger;
    this.#download = new OneDownload(host);
  }

  getModelsDir(): string {
    return getModelsDirForService('parakeet');
  }

  /** The only way from an id to a path, so that no text of a caller ever becomes a part of one. */
  getModelPath(id: string): string {
    entryOf(id);
    return this.#pathOf(id);
  }

  /** False for an id that no model has. */
  isModelDownloaded(id: string): boolean {
    return Object.hasOwn(parakeetModels, id) && isComplete(this.#pathOf(id), id);
  }

  async checkModelStatus(id: string): Promise<ParakeetModelResult> {
    return { ...this.#folderOf(id), ...this.#download.statusOf(id) };
  }

  async listParakeetModels(): Promise<ParakeetModelsListResult> {
    const models = await Promise.all(Object.keys(parakeetModels).map((id) => this.checkModelStatus(id)));
    return { models, cache_dir: this.getModelsDir(), success: true };
  }

  async downloadParakeetModel(id: string, onProgress?: OnModelProgress): Promise<ParakeetModelResult> {
    const entry = entryOf(id);
    if (!this.isModelDownloaded(id)) {
      await this.#download.run(id, onProgress, (download) => this.#install(id, entry, download));
    }
    return this.#folderOf(id);
  }

  cancelDownload(): ReturnType<OneDownload['cancel']> {
    return this.#download.cancel();
  }

  async deleteParakeetModel(id: string): Promise<ParakeetModelDeleteResult> {
    const folder = this.getModelPath(id);
    const refused = (error: string) => ({ model: id, deleted: false, error, success: false });
    if (!existsSync(folder)) return refused('Model not found');
    const freed = weightOf(folder);
    try {
      await rm(folder, { recursive: true });
    } catch (failure) {
      return refused((failure as Error).message);
    }
    return { model: id, deleted: true, ...freedSpace(freed), success: true };
  }

  /** Also models that the registry does not know. Archives stay. */
  async deleteAllParakeetModels(): Promise<ModelsDeletedResult> {
    const weights: number[] = [];
    try {
      for (const folder of await this.#folders()) {
        const weight = weightOf(folder);
        const isGone = await rm(folder, { recursive: true }).then(
          () => true,
          () => false,
        );
        if (isGone) weights.push(weight);
      }
    } catch (failure) {
      return { success: false, error: (failure as Error).message };
    }
    const freed = weights.reduce((sum, weight) => sum + weight, 0);
    return { success: true, deleted_count: weights.length, ...freedSpace(freed) };
  }

  /** Ids of the folders that hold a whole model, whether the registry knows it or not. */
  async installedFolders(): Promise<string[]> {
    const folders = await this.#folders().catch(() => []);
    return folders.map((folder) => basename(folder)).filter((id) => isComplete(this.#pathOf(id), id));
  }

  /** The registry's models on disk, with their sizes, for the log. */
  describeDownloaded(): Array<{ id: string; size: string }> {
    return Object.keys(parakeetModels)
      .filter((id) => this.isModelDownloaded(id))
      .map((id) => ({ id, size: `${mebibytes(weightOf(this.#pathOf(id)))}MB` }));
  }

  async #install(id: string, entry: SherpaModelEntry, download: ModelDownload): Promise<void> {
    const modelsFolder = this.getModelsDir();
    const archive = join(modelsFolder, `${id}.tar.bz2`);
    const size = entry.expectedSizeBytes ?? entry.sizeMb * MEGABYTE;
    await requireDiskSpace(modelsFolder, size * SPACE_RESERVE, ' to download and extract model');
    try {
      // An interrupted installation leaves its archive behind.
      const isThere = existsSync(archive) && (await sha256File(archive)) === entry.sha256;
      if (!isThere) await download.fetch(entry, archive);
      download.beginInstalling();
    } catch (failure) {
      await rm(archive, { force: true });
      throw failure;
    }
    const { extractDir } = entry;
    await installModel({ model: id, archive, modelsFolder, extractDir, logger: this.#logger });
  }

  #folderOf(id: string): ParakeetModelResult {
    const path = this.getModelPath(id);
    return isComplete(path, id) ? installedModel(id, path, weightOf(path)) : missingModel(id);
  }

  async #folders(): Promise<string[]> {
    const root = this.getModelsDir();
    if (!existsSync(root)) return [];
    const entries = await readdir(root, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name));
  }

  #pathOf(id: string): string {
    return join(this.getModelsDir(), id);
  }
}

function entryOf(id: string): SherpaModelEntry {
  const entry = Object.hasOwn(parakeetModels, id) ? parakeetModels[id] : undefined;
  if (entry) return entry;
  const valid = Object.keys(parakeetModels).join(', ');
  throw new Error(`Invalid Parakeet model: ${id}. Valid models: ${valid}`);
}

const isComplete = (folder: string, id: string): boolean =>
  getRequiredModelFiles(id).every((file) => existsSync(join(folder, file)));

/** Of the largest file. Some models keep their weights beside the encoder. */
const weightOf = (folder: string): number =>
  ['encoder.int8.onnx.data', 'encoder.int8.onnx']
    .map((file) => statSync(join(folder, file), { throwIfNoEntry: false })?.size)
    .find((size) => size !== undefined) ?? 0;
