import type { RecordingSettings } from '../recordingSettings.ts';

/** A smaller file is only its container's header: a double tap, or a shortcut that fired twice. */
const MIN_AUDIO_BYTES = 256;
const MIN_DISCARDED_DURATION_SECONDS = 1;

export interface FinishedRecordingCheck {
  usable: boolean;
  reason: 'no-audio-data' | 'empty-container' | null;
}

/** By size and not by duration: a very short word can last less than any sensible limit. */
export const isEmptyRecording = (bytes: number): boolean => !(bytes >= MIN_AUDIO_BYTES);

export function evaluateFinishedRecording(recording: {
  blobSize: number;
  receivedAudioData: boolean;
}): FinishedRecordingCheck {
  if (!recording.receivedAudioData) return { usable: false, reason: 'no-audio-data' };
  if (isEmptyRecording(recording.blobSize)) return { usable: false, reason: 'empty-container' };
  return { usable: true, reason: null };
}

/** The largest piece that holds audio, for when the pieces cannot be joined. */
export function getLargestRecordedSegment(segments: readonly Blob[]): Blob | null {
  let largest: Blob | null = null;
  for (const segment of segments) {
    if (!isEmptyRecording(segment.size) && segment.size > (largest?.size ?? 0)) largest = segment;
  }
  return largest;
}

/** Marks the text of a recording that lost some of its pieces, unless another warning already tells. */
export function withSalvageWarning<Result extends { success: boolean; warning?: string }>(
  result: Result,
  salvaged: boolean,
): Result {
  return salvaged && result.success && !result.warning
    ? { ...result, warning: 'salvaged-recording' }
    : result;
}

export const shouldSaveDiscardedRecording = (
  settings: Pick<
    RecordingSettings,
    'saveDiscardedTranscriptions' | 'dataRetentionEnabled' | 'audioRetentionDays'
  >,
  durationSeconds: number | null,
): boolean =>
  settings.saveDiscardedTranscriptions &&
  settings.dataRetentionEnabled &&
  settings.audioRetentionDays > 0 &&
  (durationSeconds ?? 0) >= MIN_DISCARDED_DURATION_SECONDS;
