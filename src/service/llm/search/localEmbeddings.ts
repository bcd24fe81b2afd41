import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { textEmbeddingFiles } from '../../../shared/config/modelRegistry/publishedFiles.ts';
import { quietLogger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { type DownloadHost, DownloadManager } from '../../core/network/downloads/downloadManager.ts';
import { whenPossible } from '../../core/network/downloads/whenPossible.ts';
import type { OnnxWorkerClient } from '../../core/onnx/onnxWorkerClient.ts';
import { binFolders } from '../../core/processes/helperPrograms.ts';
import { getModelsDirForService } from '../../speech/models/modelDirectories.ts';
import { inHomeCache } from './homeCache.ts';

const MODEL = 'all-MiniLM-L6-v2';

export interface LocalEmbeddingsNeeds extends DownloadHost {
  onnx: Pick<OnnxWorkerClient, 'request'>;
  /** In place of the registry's. */
  embeddingFiles?: typeof textEmbeddingFiles;
}

const holdsModel = (folder: string) =>
  Object.keys(textEmbeddingFiles).every((name) => existsSync(join(folder, name)));

/** Where it lies, else where it belongs: it follows the user's choice of a folder for models. */
function placeOfModel(): string {
  const chosen = join(getModelsDirForService('embedding'), MODEL);
  const places = [
    ...binFolders().map((folder) => join(folder, MODEL)),
    inHomeCache('embedding-models', MODEL),
  ];
  return holdsModel(chosen) ? chosen : (places.find(holdsModel) ?? chosen);
}

/** Turns a text into numbers that lie near those of texts with the same meaning. */
export class LocalEmbeddings {
  readonly #needs: LocalEmbeddingsNeeds;
  readonly #downloads: DownloadManager;
  #modelDir: string | undefined;
  #loading: Promise<void> | null = null;

  constructor(needs: LocalEmbeddingsNeeds) {
    this.#needs = needs;
    this.#downloads = new DownloadManager({ ...needs, logger: quietLogger(needs.logger) });
  }

  get modelDir(): string {
    this.#modelDir ??= placeOfModel();
    return this.#modelDir;
  }

  isAvailable(): boolean {
    return holdsModel(this.modelDir);
  }

  async embedText(text: string): Promise<Float32Array> {
    await this.#load();
    return new Float32Array((await this.#needs.onnx.request('text.embed', { text })).embeddingBuffer);
  }

  /** Fetches the files that are missing, as soon as there is a network. Never fails: search goes on by words. */
  async downloadModel(): Promise<void> {
    const { logger } = this.#needs;
    try {
      await whenPossible(() => this.#downloadMissing());
    } catch (failure) {
      logger.debug('Embedding model download error (non-fatal)', { error: messageOf(failure) });
    }
  }

  cancelDownload(): void {
    this.#downloads.cancel();
  }

  async #downloadMissing(): Promise<void> {
    const { logger, embeddingFiles = textEmbeddingFiles } = this.#needs;
    const missing = Object.entries(embeddingFiles).filter(([name]) => !existsSync(join(this.modelDir, name)));
    if (missing.length === 0) return;
    await this.#downloads.run(MODEL, async (download) => {
      await mkdir(this.modelDir, { recursive: true });
      for (const [name, file] of missing) {
        logger.debug('local-embeddings downloading', { name });
        await download.fetch(file, join(this.modelDir, name));
      }
    });
    logger.info('local-embeddings model downloaded', { modelDir: this.modelDir });
  }

  #load(): Promise<void> {
    if (!this.#loading && !this.isAvailable()) {
      throw new Error(
        'Embedding model not found. It is downloaded when the application starts with a network.',
      );
    }
    this.#loading ??= this.#loadModel().catch((failure) => {
      this.#loading = null;
      throw failure;
    });
    return this.#loading;
  }

  async #loadModel(): Promise<void> {
    const { onnx, logger } = this.#needs;
    logger.debug('local-embeddings loading model', { modelDir: this.modelDir });
    await onnx.request('text.load', { modelDir: this.modelDir });
    logger.debug('local-embeddings model loaded');
  }
}
