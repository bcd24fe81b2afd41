import { describeRecordingStartError } from '../batch/recordingStartError.ts';
import type { DictationFailure } from '../transcription/speechEngine.ts';
import type { RecordingError } from '../types.ts';

const titleKey = 'hooks.audioRecording.errorTitles.streaming';

export const LOCAL_ENGINE_INSTEAD: RecordingError = {
  code: 'NETWORK_ERROR',
  titleKey,
  messageKey: 'streaming.errors.cloudUnreachable.fallback',
};

export const describeBrokenStream = (reason: string): RecordingError => ({ titleKey, reason });

/** What the user reads when a streamed dictation could not begin. */
export function describeStreamingStartError(
  failure: DictationFailure,
  hadMicrophone: boolean,
): RecordingError {
  const { code, messageKey, message: reason } = failure;
  return hadMicrophone ? { code, titleKey, messageKey, reason } : describeRecordingStartError(failure);
}
