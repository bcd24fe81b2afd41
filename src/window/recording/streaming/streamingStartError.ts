import { failureOf } from '../../../shared/codedError.ts';
import type { DictationFailure } from '../transcription/speechEngine.ts';
import type { RecordingError } from '../types.ts';

const titleKey = 'hooks.audioRecording.errorTitles.streaming';

/** The provider hears no more, and what is said from now on is heard in the recording. */
export const RECORDS_ON: RecordingError = {
  code: 'NETWORK_ERROR',
  titleKey,
  messageKey: 'streaming.errors.cloudUnreachable.recordsOn',
  variant: 'default',
};

/** What the user reads when the provider could not listen. */
export const describeStreamingStartError = (failure: DictationFailure): RecordingError => ({
  titleKey,
  ...failureOf(failure),
});
