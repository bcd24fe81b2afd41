// The requests behind an upload.
import type { ProcessUploadOptions } from '../../shared/bridge/audioFiles.ts';
import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import { clamp } from '../../shared/clamp.ts';
import { type Failure, failureOf } from '../../shared/codedError.ts';
import type { IpcResult } from '../../shared/ipcResult.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { explainedInUpload } from '../speech/speechFailures.ts';
import type { UploadFile } from './uploadSources.ts';

export type UploadDiarizationOptions = ProcessUploadOptions['diarization'];

export interface UploadedNote {
  note: NoteItem;
  text: string;
  diarizationWarning: boolean;
}

export type DownloadProgress = Parameters<Parameters<typeof bridge.onUrlDownloadProgress>[0]>[0];

/** A failure of our own, by the name of its text. */
export const uploadFailure = (name: string, messageParams?: Failure['messageParams']): Failure => ({
  message: name,
  messageKey: `notes.upload.${name}`,
  messageParams,
});

export const CANCELLED = uploadFailure('batchCancelled');

const UNREADABLE = new Set<string | undefined>(['notes.upload.noAudio', 'notes.upload.fileUnusable']);

/** No further try can read such a file. */
export const isUnreadable = ({ messageKey }: Failure): boolean => UNREADABLE.has(messageKey);

interface Failed {
  error: Failure;
}

function failed(failure: Partial<Failure>, otherwise: string): Failed {
  const error = explainedInUpload(failure);
  return { error: error.messageKey || error.message ? error : uploadFailure(otherwise) };
}

const refused = ({ error, ...details }: IpcResult, otherwise: string): Failed =>
  failed({ ...details, message: error }, otherwise);

/** Progress ends at 99: only the answer tells that the note is there. */
export async function runProcessUpload(
  request: ProcessUploadOptions,
  onProgress: (percent: number) => void,
): Promise<UploadedNote | Failed> {
  const stopFollowing = bridge.onUploadProcessingProgress(({ requestId, percent }) => {
    if (requestId === request.requestId && Number.isFinite(percent)) onProgress(clamp(percent, 0, 99));
  });
  try {
    const answer = await bridge.processUpload(request);
    const { success, note, text = '', diarizationWarning = false } = answer;
    return success && note ? { note, text, diarizationWarning } : refused(answer, 'errorOccurred');
  } catch (failure) {
    return failed(failureOf(failure), 'errorOccurred');
  } finally {
    stopFollowing();
  }
}

/** Whoever is given the file discards it. */
export async function downloadAddress(
  url: string,
  id: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<UploadFile | Failed> {
  const stopFollowing = bridge.onUrlDownloadProgress((progress) => {
    if (!progress.downloadId || progress.downloadId === id) onProgress(progress);
  });
  try {
    const answer = await bridge.downloadUrlAudio(url, id);
    if (answer.success)
      return { name: answer.title || url, path: answer.tempPath, sizeBytes: answer.sizeBytes };
    if (answer.code === 'DOWNLOAD_CANCELLED') return { error: CANCELLED };
    return refused(answer, 'urlDownloadFailed');
  } catch (failure) {
    return failed(failureOf(failure), 'urlDownloadFailed');
  } finally {
    stopFollowing();
  }
}

export const discardDownload = ({ path }: UploadFile): void =>
  inBackground(bridge.deleteTempFile(path), 'Failed to delete a downloaded file', 'upload');

export const cancelDownload = (id: string): void =>
  inBackground(bridge.cancelUrlDownload(id), 'Failed to cancel a download', 'upload');

export const cancelUpload = (requestId: string): void =>
  inBackground(bridge.cancelUploadTranscription(requestId), 'Failed to cancel an upload', 'upload');
