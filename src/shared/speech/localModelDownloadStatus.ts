/*
 * Keeps the records of running downloads in a map and stamps each stored state with the next value
 * of one counter, which all downloads share, so that states can be put in order. Starting adds a
 * record, updating replaces it with a changed copy, and finishing removes it and hands out its
 * last state.
 */
import type { LocalModelDownloadStatus as Download } from '../bridge/localSpeechRecords.ts';

type LocalModelType = Download['modelType'];
type Changes = Partial<Pick<Download, 'phase' | 'progress' | 'downloadedBytes' | 'totalBytes'>>;

/** Every model download that is running, in the order they started. */
export class LocalModelDownloadStatus {
  readonly #downloads = new Map<string, Download>();
  #sequence = 0;

  /** Answers a running download's record as it is. */
  start(modelType: LocalModelType, modelId: string): Download {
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

  update(modelType: LocalModelType, modelId: string, changes: Changes): Download {
    // Going through start means that an unknown download, or one already finished, is entered
    // first and uses up a number of its own.
    return this.#store({ ...this.start(modelType, modelId), ...changes });
  }

  /** Answers the last state under a new number, or null when nothing ran. */
  finish(modelType: LocalModelType, modelId: string): Download | null {
    const download = this.#downloads.get(keyOf(modelType, modelId));
    if (!download) return null;
    this.#downloads.delete(keyOf(modelType, modelId));
    // The counter moves only once a record was found, so finishing an unknown download leaves no
    // gap in the numbers.
    return { ...download, sequence: ++this.#sequence };
  }

  getActiveDownloads(): Download[] {
    return [...this.#downloads.values()];
  }

  #store(download: Download): Download {
    const stored = { ...download, sequence: ++this.#sequence };
    // Setting a key that exists keeps its place in the map, so updates don't disturb the order of
    // the starts.
    this.#downloads.set(keyOf(stored.modelType, stored.modelId), stored);
    return stored;
  }
}

const keyOf = (modelType: LocalModelType, modelId: string) => `${modelType}:${modelId}`;
