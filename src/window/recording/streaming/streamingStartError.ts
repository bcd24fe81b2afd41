import type { DictationFailure } from '../transcription/speechEngine.ts';
import type { RecordingError } from '../types.ts';

const titleKey = 'hooks.audioRecording.errorTitles.streaming';

export const LOCAL_ENGINE_INSTEAD: RecordingError = {
  code: 'NETWORK_ERROR',
  titleKey,
  messageKey: 'streaming.errors.cloudUnreachable.fallback',
};

export const describeBrokenStream = (reason: string): RecordingError => ({ titleKey, reason });

/** What the user reads when the provider could not listen. */
export const describeStreamingStartError = ({
  code,
  messageKey,
  message: reason,
}: DictationFailure): RecordingError => ({ code, titleKey, messageKey, reason });
