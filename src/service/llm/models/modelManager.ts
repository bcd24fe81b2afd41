/*
 * Keeps the language model files in one folder: finds them, downloads them with an optional
 * drafter, and deletes them. Whether a model is present is read from the size of its file each
 * time, while running downloads live in the download manager under the model's id. A download
 * reserves disk space, fetches and checks the model, and only then tries the drafter, whose
 * failure does not cost the model. Errors leave downloadModel as ModelError, with a code that
 * windows can use.
 */
import { statSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { LocalLLMModelStatus } from '../../../shared/bridge/reasoningRecords.ts';
import { localProviders } from '../../../shared/config/modelRegistry/localProviders.ts';
import type {
  LocalProviderData,
  ModelDefinition,
} from '../../../shared/config/modelRegistry/modelEntries.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { checkDiskSpace, describeLackOfSpace } from '../../core/network/downloads/diskSpace.ts';
import { DownloadError } from '../../core/network/downloads/downloadError.ts';
import { cleanupStaleDownloads } from '../../core/network/downloads/downloadedFiles.ts';
import { partialSizeOf } from '../../core/network/downloads/downloadFile.ts';
import {
  type DownloadHost,
  DownloadManager,
  type ModelDownload,
} from '../../core/network/downloads/downloadManager.ts';
import { getCacheRoot } from '../../speech/models/modelDirectories.ts';
import { ModelError, ModelNotFoundError } from '../modelError.ts';

/** Nothing else is checked of a model's file: its publisher pins no digest. */
const MIN_FILE_SIZE = 1_000_000;
/** Free space that a download asks for, as a multiple of its size. */
const SPACE_RESERVE = 1.2;

interface LocalModel {
  model: ModelDefinition;
  provider: LocalProviderData;
}

export interface ModelManagerNeeds extends DownloadHost {
  /** In place of the registry's. */
  catalogue?: readonly LocalProviderData[];
}

type OnProgress = (download: ModelDownload) => void;

/**
 * A missing or unreadable file counts as 0 bytes, so it is simply not valid.
 */
export const fileSizeOf = (path: string): number => attempt(() => statSync(path).size, 0);
/**
 * The size must be above the minimum: a file of exactly 1,000,000 bytes is refused.
 */
const isValid = (path: string) => fileSizeOf(path) > MIN_FILE_SIZE;

const onHub = ({ baseUrl }: LocalProviderData, repository: string, fileName: string) => ({
  downloadUrl: `${baseUrl}/${repository}/resolve/main/${fileName}`,
});

/**
 * All three facts are needed. A size of 0 counts as no drafter, since the shared progress total is
 * built from it.
 */
const drafterOf = ({ draftHfRepo, draftFileName, draftSizeBytes }: ModelDefinition) =>
  draftHfRepo && draftFileName && draftSizeBytes
    ? { repository: draftHfRepo, fileName: draftFileName, bytes: draftSizeBytes }
    : null;

/**
 * The order matters: errors already made here pass unchanged, then come the known codes, then an
 * HTTP status, and the rest count as network errors. For a failure of another kind the blank
 * DownloadError only gives the fields to read, and the message still comes from the original
 * failure.
 */
function asModelError(failure: unknown, modelId: string): ModelError {
  if (failure instanceof ModelError) return failure;
  const { code, statusCode } = failure instanceof DownloadError ? failure : new DownloadError('');
  if (code === 'DOWNLOAD_IN_PROGRESS') return alreadyDownloading(modelId);
  if (code === 'DOWNLOAD_CANCELLED') return new ModelError('Download cancelled by user', code, { modelId });
  if (statusCode)
    return new ModelError(`Download failed with status ${statusCode}`, 'DOWNLOAD_FAILED', { statusCode });
  const error = messageOf(failure);
  return new ModelError(`Network error: ${error}`, 'NETWORK_ERROR', { error });
}

export const alreadyDownloading = (modelId: string) =>
  new ModelError('Model is already being downloaded', 'DOWNLOAD_IN_PROGRESS', { modelId });

/** The language model files on this machine, and their downloads. */
export class ModelManager {
  readonly #needs: ModelManagerNeeds;
  readonly #known: readonly LocalModel[];
  readonly #downloads: DownloadManager;
  /**
   * Set on first use, which also makes the cleanup of stale downloads run once for each manager.
   */
  #folder: string | undefined;

  constructor(needs: ModelManagerNeeds) {
    const { catalogue = localProviders } = needs;
    this.#needs = needs;
    this.#known = catalogue.flatMap((provider) => provider.models.map((model) => ({ model, provider })));
    this.#downloads = new DownloadManager(needs, { sideBySide: true });
  }

  getModelsDir(): string {
    if (this.#folder) return this.#folder;
    this.#folder = join(getCacheRoot(), 'models');
    // Not awaited, so callers get the path at once. The folder itself may not exist yet: #reserve
    // makes it before a download.
    void cleanupStaleDownloads(this.#folder, this.#needs.logger);
    return this.#folder;
  }

  findModelById(id: string): LocalModel | null {
    return this.#known.find(({ model }) => model.id === id) ?? null;
  }

  /**
   * All files lie side by side under their bare names, so two catalogue entries with one file name
   * share one file.
   */
  pathOf({ fileName }: { fileName: string }): string {
    return join(this.getModelsDir(), fileName);
  }

  isModelDownloaded(id: string): boolean {
    const found = this.findModelById(id);
    return found !== null && isValid(this.pathOf(found.model));
  }

  /** A model runs without its drafter, only more slowly. */
  resolveDraftPath(model: ModelDefinition): string | null {
    const drafter = drafterOf(model);
    return drafter && isValid(this.pathOf(drafter)) ? this.pathOf(drafter) : null;
  }

  /** Nothing is awaited here, so a download that ends meanwhile is never neither running nor done. */
  getAllModels(): LocalLLMModelStatus[] {
    return this.#known.map(({ model, provider }) => {
      const path = this.pathOf(model);
      const isDownloaded = isValid(path);
      const download = this.#downloads.get(model.id);
      return {
        ...model,
        providerId: provider.id,
        providerName: provider.name,
        isDownloaded,
        isDownloading: download !== undefined,
        downloadProgress: download?.progress ?? 0,
        downloadedSize: download?.downloadedBytes ?? 0,
        totalSize: download?.totalBytes ?? 0,
        path: isDownloaded ? path : null,
      };
    });
  }

  /** Answers the model's file. */
  async downloadModel(id: string, onProgress: OnProgress = () => undefined): Promise<string> {
    const found = this.#require(id);
    const path = this.pathOf(found.model);
    // A valid model ends the call here, even if its drafter is absent, so the drafter is not
    // fetched later by itself.
    if (isValid(path)) return path;
    try {
      // The model's id is the key of the download, the same one that cancelDownload and
      // getAllModels use.
      await this.#downloads.run(id, (download) => this.#fetch(found, download, onProgress));
      return path;
    } catch (failure) {
      throw asModelError(failure, id);
    }
  }

  cancelDownload(id: string): boolean {
    return this.#downloads.cancel(String(id)).success;
  }

  /**
   * A model file that is already gone is no error, but any other failure to remove it reaches the
   * caller. The drafter's removal may fail in any way without changing the result.
   */
  async deleteModel(id: string): Promise<void> {
    const { model } = this.#require(id);
    await rm(this.pathOf(model), { force: true });
    if (model.draftFileName) await rm(this.pathOf({ fileName: model.draftFileName })).catch(() => undefined);
  }

  async deleteAllModels(): Promise<void> {
    const folder = this.getModelsDir();
    // Cancelled before the folder is removed, so running downloads are told to stop writing into
    // it. Most models have none running, and the answers are ignored.
    for (const { model } of this.#known) this.cancelDownload(model.id);
    try {
      await rm(folder, { recursive: true, force: true });
    } catch (failure) {
      const error = messageOf(failure);
      throw new ModelError(`Failed to delete models directory: ${error}`, 'DELETE_ALL_ERROR', { error });
    } finally {
      // The folder is made again whether the removal worked or not. A failure here is only logged,
      // so it does not replace the outcome of the deletion.
      await mkdir(folder, { recursive: true }).catch((failure) =>
        this.#needs.logger.error('Failed to create models directory:', failure),
      );
    }
  }

  #require(id: string): LocalModel {
    const found = this.findModelById(id);
    if (found) return found;
    throw new ModelNotFoundError(id);
  }

  async #fetch(
    { model, provider }: LocalModel,
    download: ModelDownload,
    onProgress: OnProgress,
  ): Promise<void> {
    const drafter = drafterOf(model);
    // Both files count toward the space and the progress: 2,000,000 for each gives 4,000,000, and
    // 4,800,000 with the reserve.
    const total = model.sizeBytes + (drafter?.bytes ?? 0);
    const path = this.pathOf(model);
    // Bytes left from an earlier attempt are noted before the space is reckoned.
    download.downloadedBytes = await partialSizeOf(path);
    await this.#reserve(download, total * SPACE_RESERVE);

    const file = onHub(provider, model.hfRepo, model.fileName);
    // With a drafter the model is the first part of a larger total, so its end is not shown as 100
    // percent.
    await download.fetch(file, path, { onProgress, ...(drafter && { partOf: { before: 0, total } }) });
    // Measured before a bad file is removed, because the error reports it. For a good one it is
    // also where the drafter's progress begins.
    const size = fileSizeOf(path);
    if (!isValid(path)) {
      await rm(path, { force: true });
      const details = { size, minSize: MIN_FILE_SIZE };
      throw new ModelError(
        'Downloaded file appears to be corrupted or incomplete',
        'DOWNLOAD_CORRUPTED',
        details,
      );
    }
    if (!drafter) return;

    const draftFile = onHub(provider, drafter.repository, drafter.fileName);
    // The model is complete and checked by this point. The drafter's progress continues from the
    // model's real size, for example from 2,000,000 of 4,000,000.
    await this.#withoutFailing(model.id, this.pathOf(drafter), (draftPath) =>
      download.fetch(draftFile, draftPath, { onProgress, partOf: { before: size, total } }),
    );
  }

  /** Counts what the other downloads still have to write. */
  async #reserve(download: ModelDownload, bytes: number): Promise<void> {
    const folder = this.getModelsDir();
    await mkdir(folder, { recursive: true });
    // Set before the sum is read, with no await between, so the sum includes this download and
    // others that start meanwhile can count it.
    download.reservedBytes = bytes;
    const required = this.#downloads.reservedBytes;
    const { ok, availableBytes: available } = await checkDiskSpace(folder, required);
    if (ok) return;
    const message = describeLackOfSpace(required, available);
    throw new ModelError(message, 'INSUFFICIENT_DISK_SPACE', { required, available });
  }

  /** Only a cancellation of the drafter's download is one of the model's. */
  async #withoutFailing(
    modelId: string,
    path: string,
    fetchTo: (path: string) => Promise<void>,
  ): Promise<void> {
    const { logger } = this.#needs;
    try {
      await fetchTo(path);
      // A small file is only logged here. The finally block removes it, and the model's download
      // still succeeds.
      if (!isValid(path)) logger.warn('MTP drafter file too small, keeping model without it', { modelId });
    } catch (failure) {
      // Thrown on so that downloadModel reports a cancellation. The model's own file, already
      // checked, stays on disk.
      if (failure instanceof DownloadError && failure.isAbort) throw failure;
      logger.warn('MTP drafter download failed, keeping model without it', {
        modelId,
        error: messageOf(failure),
      });
    } finally {
      // Runs after a cancellation too. Its own failure is dropped, or it would replace the error
      // on its way out.
      if (!isValid(path)) await rm(path, { force: true }).catch(() => undefined);
    }
  }
}
