import { messageOf } from '../../../shared/messageOf.ts';
import type { RecordingError } from '../types.ts';

/** By the name of the browser's error. */
const MICROPHONE_TROUBLES = new Map([
  ['NotAllowedError', 'denied'],
  ['PermissionDeniedError', 'denied'],
  ['NotFoundError', 'missing'],
  ['DevicesNotFoundError', 'missing'],
  ['NotReadableError', 'taken'],
  ['TrackStartError', 'taken'],
  ['MicUnusableError', 'muted'],
]);

/** What the user reads when a recording could not begin. */
export function describeRecordingStartError(error: unknown): RecordingError {
  const trouble = MICROPHONE_TROUBLES.get(error instanceof Error ? error.name : '') ?? 'other';
  return {
    titleKey: `hooks.audioRecording.microphoneErrors.${trouble}.title`,
    messageKey: `hooks.audioRecording.microphoneErrors.${trouble}.description`,
    message: messageOf(error),
    messageParams: { reason: messageOf(error) },
  };
}
