import type { DictationFailure } from '../transcription/speechEngine.ts';
import type { RecordingError } from '../types.ts';

const titleKey = 'hooks.audioRecording.errorTitles.streaming';

/** Only the user can do something about these, or about a provider that is not set up. */
const LASTING = new Set(['API_KEY_MISSING', 'INVALID_KEY', 'AUTH_EXPIRED', 'AUTH_REQUIRED', 'NO_API']);

export const mayPassByItself = ({ code = '' }: DictationFailure): boolean => !LASTING.has(code);

/** The provider hears no more, and what is said from now on is heard in the recording. */
export const RECORDS_ON: RecordingError = {
  code: 'NETWORK_ERROR',
  titleKey,
  messageKey: 'streaming.errors.cloudUnreachable.recordsOn',
  variant: 'default',
};

/** What the user reads when the provider could not listen. */
export const describeStreamingStartError = ({
  code,
  messageKey,
  message: reason,
}: DictationFailure): RecordingError => ({ code, titleKey, messageKey, reason });
