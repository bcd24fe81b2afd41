/*
 * Picks the title and description shown for a failed start by looking up the error's name in a
 * fixed table. Several names share one text, and a known name hides the error's own message. Only
 * the general fallback quotes it.
 */
import type { RecordingError } from '../types.ts';

const denied = {
  title: 'Microphone Access Denied',
  description: 'Please grant microphone permission in your system settings and try again.',
};
const missing = {
  title: 'No Microphone Found',
  description: 'No microphone was detected. Please connect a microphone and try again.',
};
const taken = {
  title: 'Microphone In Use',
  description: 'The microphone is being used by another application. Please close other apps and try again.',
};

const knownErrors: Readonly<Record<string, RecordingError>> = {
  NotAllowedError: denied,
  PermissionDeniedError: denied,
  NotFoundError: missing,
  DevicesNotFoundError: missing,
  NotReadableError: taken,
  TrackStartError: taken,
  MicUnusableError: {
    title: 'Microphone Muted',
    description:
      'Your microphones stayed muted and produced no audio. Please check your sound input settings and try again.',
  },
};

/** What the user reads when a recording could not begin. */
export function describeRecordingStartError(error: unknown): RecordingError {
  // Anything thrown that is not an Error gets a name the table lacks, so rejecting with 'busy'
  // reads "Failed to access microphone: busy".
  const { name, message } = error instanceof Error ? error : { name: '', message: String(error) };
  return (
    knownErrors[name] ?? {
      title: 'Recording Error',
      description: `Failed to access microphone: ${message}`,
    }
  );
}
