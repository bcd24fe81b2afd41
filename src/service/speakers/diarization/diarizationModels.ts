/*
 * Locates the diarization models, downloads those that are missing and deletes the downloaded
 * ones. Lookups prefer a copy bundled with the application and fall back to the models folder,
 * which is where downloads go. Callers that ask at the same time share one download, and its
 * progress goes to every registered listener. The files come one after another, and only the voice
 * activity model may fail without failing the whole. A deletion first cancels a running download
 * and waits for its end.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { DiarizationDownloadProgress } from '../../../shared/bridge/speakerRecords.ts';
import {
  type PublishedFile,
  voiceActivityModel,
} from '../../../shared/config/modelRegistry/publishedFiles.ts';
import { diarizationModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { type Logger, quietLogger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { requireDiskSpace } from '../../core/network/downloads/diskSpace.ts';
import {
  type CancelResult,
  DownloadManager,
  type ModelDownload,
} from '../../core/network/downloads/downloadManager.ts';
import { extractArchive } from '../../core/network/downloads/extractArchive.ts';
import { applicationFolders } from '../../core/processes/applicationFolders.ts';
import { getModelsDirForService } from '../../speech/models/modelDirectories.ts';

/**
 * Serves as the folder on disk, the key in the model registry and the stem of the archive's name,
 * so these must stay the same. The archive must also unpack to a folder of this name.
 */
const SEGMENTATION_FOLDER = 'sherpa-onnx-pyannote-segmentation-3-0';

/** Below a folder of models. */
export const MODEL_FILES = {
  segmentation: join(SEGMENTATION_FOLDER, 'model.onnx'),
  embedding: '3dspeaker_speech_campplus_sv_zh_en_16k-common_advanced.onnx',
  vad: 'silero_vad.onnx',
} as const;
type DiarizationModel = keyof typeof MODEL_FILES;

/**
 * Keeps the record complete where the registry has no entry.
 */
const UNPUBLISHED: PublishedFile = { downloadUrl: null };
export const PUBLISHED_MODELS: Readonly<Record<DiarizationModel, PublishedFile>> = {
  segmentation: diarizationModels[SEGMENTATION_FOLDER] ?? UNPUBLISHED,
  embedding: diarizationModels['3dspeaker-campplus-zh-en'] ?? UNPUBLISHED,
  vad: voiceActivityModel,
};

/**
 * Asked for if either of the diarizer's two models is missing: 37,000,000 times 2.5 is 92,500,000
 * bytes. If only the voice activity model is missing, 5,000,000 bytes are enough.
 */
const ALL_MODELS_BYTES = 37_000_000;
const VAD_MODEL_BYTES = 2_000_000;
/** An archive, what it unpacks to, and some room. */
const DISK_SPACE_FACTOR = 2.5;

type ProgressListener = (progress: DiarizationDownloadProgress) => void;

interface DiarizationModelsNeeds {
  logger: Logger;
  /** Each stands for the application's own unless it is given. */
  modelsDir?: string;
  /**
   * Null means that there are no bundled copies to look for; only leaving it out selects the
   * application's own folder.
   */
  resources?: string | null;
  published?: typeof PUBLISHED_MODELS;
}

/** Keeps on the disk the three models that tell speech from silence, turn from turn and voice from voice. */
export class DiarizationModels {
  readonly #needs: DiarizationModelsNeeds;
  readonly #downloads: DownloadManager;
  /**
   * Shared by all who joined the running download. Whoever joins late hears only what is still to
   * come.
   */
  readonly #listeners = new Set<ProgressListener>();
  /** The start of the application and a window may both ask, and would write the same files. */
  readonly #download = singleFlight(() => this.#downloadMissing());

  constructor(needs: DiarizationModelsNeeds) {
    this.#needs = needs;
    this.#downloads = new DownloadManager({ ...needs, logger: quietLogger(needs.logger) });
  }

  getModelsDir(): string {
    return this.#needs.modelsDir ?? getModelsDirForService('diarization');
  }

  /** A copy that came with the application, else where a download puts it. */
  pathOf(model: DiarizationModel): string {
    const { resources = applicationFolders().resources } = this.#needs;
    const bundled = resources && join(resources, 'bin', 'diarization-models', MODEL_FILES[model]);
    // Decided for each model at each call, so bundled and downloaded models can be used side by
    // side.
    return bundled && existsSync(bundled) ? bundled : join(this.getModelsDir(), MODEL_FILES[model]);
  }

  /**
   * Looks at existence only, not at content. That is why a file may appear at its final path only
   * when it is whole.
   */
  has(model: DiarizationModel): boolean {
    return existsSync(this.pathOf(model));
  }

  /** Both models of the diarizer. */
  isModelDownloaded(): boolean {
    return this.has('segmentation') && this.has('embedding');
  }

  isComplete(): boolean {
    return this.isModelDownloaded() && this.has('vad');
  }

  /**
   * Joins a download that is already running, and then also shares its failure. The listener is
   * removed however it ends.
   */
  async downloadModels(onProgress?: ProgressListener): Promise<{ success: true; path: string }> {
    if (onProgress) this.#listeners.add(onProgress);
    try {
      await this.#download();
      return { success: true, path: this.getModelsDir() };
    } finally {
      if (onProgress) this.#listeners.delete(onProgress);
    }
  }

  /**
   * Stops the shared download for everyone who waits for it, not just for the caller.
   */
  cancelDownload(): CancelResult {
    return this.#downloads.cancel();
  }

  /** Copies that came with the application stay. */
  async deleteModels(): Promise<{ success: true }> {
    const modelsDir = this.getModelsDir();
    // A download that went on would bring them back.
    if (this.cancelDownload().success) await this.#download().catch(() => undefined);
    // The segmentation model goes with its whole folder. With `force`, a file that was never
    // downloaded is no error.
    for (const name of [SEGMENTATION_FOLDER, MODEL_FILES.embedding, MODEL_FILES.vad]) {
      await rm(join(modelsDir, name), { recursive: true, force: true });
    }
    this.#needs.logger.info('Diarization models deleted', { modelsDir });
    return { success: true };
  }

  async #downloadMissing(): Promise<void> {
    // Nothing is told to the listeners in this case, not even completion.
    if (this.isComplete()) return;
    const modelsDir = this.getModelsDir();
    // Stands outside the block that tells of errors, so if this check rejects, callers learn it
    // from the rejection and not from a progress event.
    await requireDiskSpace(
      modelsDir,
      DISK_SPACE_FACTOR * (this.isModelDownloaded() ? VAD_MODEL_BYTES : ALL_MODELS_BYTES),
    );
    await this.#downloads.run('diarization', async (download) => {
      try {
        // Each model is checked just before its turn, so a new attempt after a failure fetches
        // only what is still missing.
        if (!this.has('segmentation')) await this.#installSegmentation(download);
        if (!this.has('embedding')) await this.#fetch(download, 'embedding');
        if (!this.has('vad')) await this.#fetchVad(download);
      } catch (error) {
        // Cancelling is the user's wish and is not told as an error, but it still rejects.
        if (!download.cancelling.signal.aborted) this.#tell({ type: 'error', error: messageOf(error) });
        throw error;
      }
    });
    // Also told when the voice activity model could not be fetched.
    this.#tell({ type: 'complete', percentage: 100 });
    this.#needs.logger.info('Diarization models downloaded', { modelsDir });
  }

  /** Unpacked aside and then moved: half a model in its place would count as a whole one for good. */
  async #installSegmentation(download: ModelDownload): Promise<void> {
    const modelsDir = this.getModelsDir();
    const archive = join(modelsDir, `${SEGMENTATION_FOLDER}.tar.bz2`);
    // The archive needs a path of its own: at the default one, which is that of the model itself,
    // it would pass for the finished model.
    await this.#fetch(download, 'segmentation', archive);
    this.#tell({ type: 'progress', stage: 'extracting', percentage: 100 });
    // Made inside the models folder so that the rename below stays on one file system; a rename
    // across two would fail.
    const aside = await mkdtemp(join(modelsDir, 'temp-extract-'));
    try {
      await extractArchive(archive, aside, this.#needs.logger);
      const [unpacked, target] = [
        join(aside, MODEL_FILES.segmentation),
        join(modelsDir, MODEL_FILES.segmentation),
      ];
      if (!existsSync(unpacked))
        throw new Error('Segmentation model extraction failed: model.onnx not found');
      // A rename does not create the folder it moves into.
      await mkdir(dirname(target), { recursive: true });
      await rename(unpacked, target);
    } finally {
      // A failed clean-up neither hides the error that led here nor spoils an installed model.
      await Promise.allSettled([aside, archive].map((path) => rm(path, { recursive: true, force: true })));
    }
  }

  /** Only the labels during a meeting need it. */
  async #fetchVad(download: ModelDownload): Promise<void> {
    try {
      await this.#fetch(download, 'vad');
    } catch (error) {
      // Swallowing this one would let a cancelled download be told as complete.
      if (download.cancelling.signal.aborted) throw error;
      const facts = { error: messageOf(error), modelsDir: this.getModelsDir() };
      this.#needs.logger.warn('Silero VAD model download failed', facts);
    }
  }

  /**
   * The default path never points at a bundled copy, because a model is fetched only when `has`
   * found none, and `pathOf` then gives the models folder. The percentage is that of one file, so
   * it starts anew with each stage.
   */
  #fetch(download: ModelDownload, stage: DiarizationModel, path = this.pathOf(stage)): Promise<void> {
    const { published = PUBLISHED_MODELS } = this.#needs;
    return download.fetch(published[stage], path, {
      onProgress: ({ downloadedBytes, totalBytes, progress }) =>
        this.#tell({
          type: 'progress',
          stage,
          downloaded_bytes: downloadedBytes,
          total_bytes: totalBytes,
          percentage: Math.round(progress),
        }),
    });
  }

  #tell(progress: DiarizationDownloadProgress): void {
    for (const listener of this.#listeners) listener(progress);
  }
}
