/*
 * Carries one model download from its start to its closing event. Progress events first update the
 * shared table of downloads and then go to the windows with the sequence number of the record they
 * changed. The closing event is sent only while a record is still there, so a download is not
 * ended twice. Failures come back as a result and do not reject.
 */
import type {
  WhisperDownloadProgressData,
  WhisperModelResult,
} from '../../shared/bridge/localSpeechRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import type { LocalModelDownloadStatus } from '../../shared/speech/localModelDownloadStatus.ts';
import type { DownloadError } from '../core/network/downloads/downloadError.ts';

type Engine = 'whisper' | 'parakeet';

export interface ModelDownloadNeeds {
  logger: Logger;
  downloads: LocalModelDownloadStatus;
  trackTelemetry(event: 'model_downloaded', properties: { model_id: string }): void;
}

interface EngineDownload {
  engine: Engine;
  model: string;
  /**
   * A failure has to reject: whatever this resolves with is taken as a completed download.
   */
  run(onProgress: (event: WhisperDownloadProgressData) => void): Promise<WhisperModelResult>;
  /** Shows an event in the windows. */
  tell(event: WhisperDownloadProgressData): void;
}

/** Runs a model's download, keeps the table of running downloads and tells the windows, each event with its number. */
export async function downloadModel(
  { engine, model, run, tell }: EngineDownload,
  { logger, downloads, trackTelemetry }: ModelDownloadNeeds,
): Promise<WhisperModelResult> {
  // Has to be read before start, after which the table would show this call's own record.
  const wasRunning = downloads.has(engine, model);
  const finish = (event: WhisperDownloadProgressData) => {
    const last = downloads.finish(engine, model);
    if (last) tell({ ...event, sequence: last.sequence });
  };
  downloads.start(engine, model);
  try {
    const result = await run((event) => {
      const download = recordProgress(downloads, engine, event);
      // Without a record the event is passed on as it came.
      tell({ ...event, ...(download && { sequence: download.sequence }) });
    });
    // It was on disk already, so no event has ended it.
    finish({ type: 'complete', model, percentage: 100 });
    trackTelemetry('model_downloaded', { model_id: model });
    return result;
  } catch (failure) {
    const { message, code = 'DOWNLOAD_FAILED' } = failure as DownloadError;
    logger.warn('Model download failed', { engine, model, message, code }, 'whisper');
    // No event is told for this code. If a download was already running, its record stays so that
    // its progress can go on; otherwise the record that this call made is removed.
    if (code === 'DOWNLOAD_IN_PROGRESS') {
      // The record may belong to the download that runs.
      if (!wasRunning) downloads.finish(engine, model);
    } else {
      finish({ type: 'error', model, error: message, code });
    }
    return { success: false, model, downloaded: false, error: message, code };
  }
}

function recordProgress(
  downloads: LocalModelDownloadStatus,
  engine: Engine,
  event: WhisperDownloadProgressData,
) {
  const { type, model, percentage, downloaded_bytes = 0, total_bytes = 0 } = event;
  // This closes the record, so the finish after the run finds none and sends no second 'complete'.
  if (type === 'complete') return downloads.finish(engine, model);
  if (type === 'installing') {
    // Without a percentage, installing counts as 100 and downloading, below, as 0. Any type
    // besides the two handled here is recorded as downloading.
    return downloads.update(engine, model, { phase: 'installing', progress: percentage ?? 100 });
  }
  return downloads.update(engine, model, {
    phase: 'downloading',
    progress: percentage ?? 0,
    downloadedBytes: downloaded_bytes,
    totalBytes: total_bytes,
  });
}
