export type LocalModelType = 'whisper' | 'parakeet' | 'llm' | 'qwen';

/** One running model download, as windows see it. */
export interface LocalModelDownload {
  modelType: LocalModelType;
  modelId: string;
  phase: 'downloading' | 'installing';
  /** Percent. */
  progress: number;
  downloadedBytes: number;
  /** 0 while unknown. */
  totalBytes: number;
  /** Rises with every change of any download, so that a late report can be told from a newer one. */
  sequence: number;
}

type Changes = Partial<Pick<LocalModelDownload, 'phase' | 'progress' | 'downloadedBytes' | 'totalBytes'>>;

/** Every model download that is running, in the order they started. */
export class LocalModelDownloadStatus {
  readonly #downloads = new Map<string, LocalModelDownload>();
  #sequence = 0;

  /** Answers a running download's record as it is. */
  start(modelType: LocalModelType, modelId: string): LocalModelDownload {
    return (
      this.#downloads.get(keyOf(modelType, modelId)) ??
      this.#store({
        modelType,
        modelId,
        phase: 'downloading',
        progress: 0,
        downloadedBytes: 0,
        totalBytes: 0,
        sequence: 0,
      })
    );
  }

  has(modelType: LocalModelType, modelId: string): boolean {
    return this.#downloads.has(keyOf(modelType, modelId));
  }

  update(modelType: LocalModelType, modelId: string, changes: Changes): LocalModelDownload {
    return this.#store({ ...this.start(modelType, modelId), ...changes });
  }

  /** Answers the last state under a new number, or null when nothing ran. */
  finish(modelType: LocalModelType, modelId: string): LocalModelDownload | null {
    const download = this.#downloads.get(keyOf(modelType, modelId));
    if (!download) return null;
    this.#downloads.delete(keyOf(modelType, modelId));
    return { ...download, sequence: ++this.#sequence };
  }

  getActiveDownloads(): LocalModelDownload[] {
    return [...this.#downloads.values()];
  }

  #store(download: LocalModelDownload): LocalModelDownload {
    const stored = { ...download, sequence: ++this.#sequence };
    this.#downloads.set(keyOf(stored.modelType, stored.modelId), stored);
    return stored;
  }
}

const keyOf = (modelType: LocalModelType, modelId: string) => `${modelType}:${modelId}`;
