// The requests behind an upload. What goes wrong is told as a key below `notes.upload`, or as a finished text.
import type { ProcessUploadOptions } from '../../shared/bridge/audioFiles.ts';
import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import { clamp } from '../../shared/clamp.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { getRecordingErrorDescription, translateReason } from '../recording/rules/recordingError.ts';
import { i18n } from '../settings/index.ts';
import { transcriptionErrorKey, URL_IMPORT_ERROR_KEYS } from './uploadErrors.ts';
import type { UploadFile } from './uploadSources.ts';

export type UploadDiarizationOptions = ProcessUploadOptions['diarization'];

export interface UploadedNote {
  note: NoteItem;
  text: string;
  diarizationWarning: boolean;
}

export type DownloadProgress = Parameters<Parameters<typeof bridge.onUrlDownloadProgress>[0]>[0];

type Failure = { error: string };

export const CANCELLED = 'batchCancelled';
const TEXTS = 'notes.upload.';

export function uploadErrorText(error: string, values: { size: number }): string {
  const key = TEXTS + error;
  return /^\w+$/.test(error) && i18n.exists(key) ? i18n.t(key, values) : translateReason(error, i18n.t);
}

/** What has no words of its own here is told as a dictation would tell it. */
function failureOf(failure: unknown, otherwise: string): Failure {
  const { code, messageKey, error } = Object(failure);
  if (typeof messageKey === 'string' && messageKey.startsWith(TEXTS))
    return { error: messageKey.slice(TEXTS.length) };
  const reason = failure instanceof Error ? messageOf(failure) : error;
  const told = getRecordingErrorDescription({ code, messageKey, reason }, i18n.t);
  return { error: transcriptionErrorKey(failure) ?? (told || otherwise) };
}

/** Progress ends at 99: only the answer tells that the note is there. */
export async function runProcessUpload(
  request: ProcessUploadOptions,
  onProgress: (percent: number) => void,
): Promise<UploadedNote | Failure> {
  const stopFollowing = bridge.onUploadProcessingProgress(({ requestId, percent }) => {
    if (requestId === request.requestId && Number.isFinite(percent)) onProgress(clamp(percent, 0, 99));
  });
  try {
    const answer = await bridge.processUpload(request);
    const { success, note, text = '', diarizationWarning = false } = answer;
    return success && note ? { note, text, diarizationWarning } : failureOf(answer, 'transcriptionFailed');
  } catch (failure) {
    return failureOf(failure, 'errorOccurred');
  } finally {
    stopFollowing();
  }
}

/** Whoever is given the file discards it. */
export async function downloadAddress(
  url: string,
  id: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<UploadFile | Failure> {
  const stopFollowing = bridge.onUrlDownloadProgress((progress) => {
    if (!progress.downloadId || progress.downloadId === id) onProgress(progress);
  });
  try {
    const answer = await bridge.downloadUrlAudio(url, id);
    if (answer.success)
      return { name: answer.title || url, path: answer.tempPath, sizeBytes: answer.sizeBytes };
    if (answer.code === 'DOWNLOAD_CANCELLED') return { error: CANCELLED };
    if (answer.messageKey) return { error: i18n.t(answer.messageKey) };
    return { error: URL_IMPORT_ERROR_KEYS[answer.code ?? ''] ?? (answer.error || 'urlDownloadFailed') };
  } catch (failure) {
    return { error: messageOf(failure) || 'urlDownloadFailed' };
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
