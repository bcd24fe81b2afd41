/*
 * Gives the three kinds of local model one shape, so that a caller can start, cancel, remove and
 * follow downloads through a lookup by kind instead of knowing the bridge calls behind it.
 * Messages from the bridge pass through a reader that turns them into either a progress event or
 * an end, filling in missing numbers on progress. Removal comes down to a text for the user, null
 * or an exception. Nothing is stored here: the picture of what runs belongs to whoever listens.
 */
import type {
  LocalModelDownloadStatus,
  WhisperDownloadProgressData,
  WhisperModelDeleteResult,
} from '../../../shared/bridge/localSpeechRecords.ts';
import type { LocalLLMDownloadProgressEvent } from '../../../shared/bridge/reasoningRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { bridge } from '../../bridge/index.ts';
import { i18n } from '../i18n.ts';
import { clearMissingLocalModelSelections } from '../settings.ts';
import type { DownloadFailure } from './downloadFailure.ts';

export type ModelType = 'whisper' | 'parakeet' | 'llm';

/** How a download ended, as the service tells it to everybody. */
export interface DownloadEnd extends DownloadFailure {
  type: 'complete' | 'error';
  modelId: string;
  /**
   * ModelDownloads reads a missing number as 0, and an end numbered 0 takes the shown download
   * away whatever number that one has.
   */
  sequence?: number | undefined;
}

export interface DownloadProgressEvent {
  type: 'progress';
  status: LocalModelDownloadStatus;
  /** It may be the last for a while, so it is shown however soon it follows another. */
  isLast: boolean;
}

export interface StartAnswer extends IpcResult {
  /** What has arrived is used from the next start of the application on. */
  needsRestart?: boolean;
}

interface ModelKind {
  /** The service refuses a second download of this kind. */
  oneAtATime: boolean;
  start(modelId: string): Promise<StartAnswer>;
  cancel(modelId: string): Promise<{ success: boolean }>;
  /** Answers what the user is told, or null when nothing was deleted. */
  remove(modelId: string): Promise<string | null>;
  listen(listener: (event: DownloadProgressEvent | DownloadEnd) => void): () => void;
}

function readSpeechEvent(
  modelType: ModelType,
  event: WhisperDownloadProgressData,
): DownloadProgressEvent | DownloadEnd {
  const { type, model: modelId, error, code, sequence = 0 } = event;
  if (type === 'complete' || type === 'error') return { type, modelId, error, code, sequence };
  // An installing message without a percentage shows 100, and its byte counts are set to 0
  // whatever it carries. Being marked as last, it passes the 100 ms throttle in ModelDownloads.
  const isInstalling = type === 'installing';
  return {
    type: 'progress',
    isLast: isInstalling,
    status: {
      modelType,
      modelId,
      phase: isInstalling ? 'installing' : 'downloading',
      progress: event.percentage ?? (isInstalling ? 100 : 0),
      downloadedBytes: isInstalling ? 0 : (event.downloaded_bytes ?? 0),
      totalBytes: isInstalling ? 0 : (event.total_bytes ?? 0),
      sequence,
    },
  };
}

function readLanguageModelEvent(event: LocalLLMDownloadProgressEvent): DownloadProgressEvent | DownloadEnd {
  if (event.type === 'complete' || event.type === 'error') return event;
  // From 100 percent on the event counts as last, so a 100 that comes 20 ms after a 98 is still
  // shown.
  const { modelId, progress, downloadedSize = 0, totalSize = 0, sequence = 0 } = event;
  return {
    type: 'progress',
    isLast: progress >= 100,
    status: {
      modelType: 'llm',
      modelId,
      phase: 'downloading',
      progress,
      downloadedBytes: downloadedSize,
      totalBytes: totalSize,
      sequence,
    },
  };
}

/**
 * A null keeps ModelDownloads.remove from showing a toast.
 */
const tellFreedSpace = ({ success, freed_mb }: WhisperModelDeleteResult): string | null =>
  success ? i18n.t('hooks.modelDownload.modelDeleted.descriptionWithSpace', { sizeMb: freed_mb }) : null;

async function deleteLanguageModel(modelId: string): Promise<string> {
  const { success, error = '' } = await bridge.modelDelete(modelId);
  // A refusal becomes an exception, which ModelDownloads.remove turns into its failure dialog; the
  // selections below are then left alone.
  if (!success) throw new Error(error);
  // The predicate is false for the deleted id alone, so every other model passes it.
  clearMissingLocalModelSelections((model) => model !== modelId);
  return i18n.t('hooks.modelDownload.modelDeleted.description');
}

/** What the service offers for each kind of local model. */
export const MODEL_KINDS: Readonly<Record<ModelType, ModelKind>> = {
  whisper: {
    oneAtATime: true,
    start: bridge.downloadWhisperModel,
    // The model's id is dropped: with one download at a time there is no other to confuse it with.
    cancel: () => bridge.cancelWhisperDownload(),
    remove: (modelId) => bridge.deleteWhisperModel(modelId).then(tellFreedSpace),
    listen: (listener) =>
      bridge.onWhisperDownloadProgress((_event, data) => listener(readSpeechEvent('whisper', data))),
  },
  parakeet: {
    oneAtATime: true,
    start: bridge.downloadParakeetModel,
    cancel: () => bridge.cancelParakeetDownload(),
    remove: (modelId) => bridge.deleteParakeetModel(modelId).then(tellFreedSpace),
    listen: (listener) =>
      bridge.onParakeetDownloadProgress((_event, data) => listener(readSpeechEvent('parakeet', data))),
  },
  llm: {
    oneAtATime: false,
    start: bridge.modelDownload,
    cancel: bridge.modelCancelDownload,
    remove: deleteLanguageModel,
    listen: (listener) =>
      bridge.onModelDownloadProgress((_event, data) => listener(readLanguageModelEvent(data))),
  },
};
