import { describeRecordingStartError } from '../batch/recordingStartError.ts';
import type { DictationFailure } from '../transcription/speechEngine.ts';
import type { RecordingError } from '../types.ts';

const UNREACHABLE = 'streaming.errors.cloudUnreachable.title';

export const LOCAL_ENGINE_INSTEAD: RecordingError = {
  code: 'NETWORK_ERROR',
  title: UNREACHABLE,
  messageKey: 'streaming.errors.cloudUnreachable.fallback',
};

/** What the user reads when a streamed dictation could not begin. */
export function describeStreamingStartError(
  failure: DictationFailure,
  hadMicrophone: boolean,
): RecordingError {
  const { code, message, messageKey } = failure;
  if (!hadMicrophone) return describeRecordingStartError(failure);
  if (code === 'NETWORK_ERROR') {
    return {
      code,
      title: UNREACHABLE,
      messageKey: messageKey ?? 'streaming.errors.cloudUnreachable.generic',
    };
  }
  return { code, messageKey, title: 'Streaming Error', description: `Failed to start streaming: ${message}` };
}
