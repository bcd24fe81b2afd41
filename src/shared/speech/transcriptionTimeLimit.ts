/** The least time any transcription gets: a large model on a slow processor needs a minute for its first window. */
export const TRANSCRIPTION_TIMEOUT_FLOOR_MS = 120_000;
const LIMIT_PER_AUDIO_SECOND_MS = 10_000;

/** How long decoding audio of this length may take before it counts as stuck. */
export const computeTranscriptionTimeoutMs = (audioSeconds: number): number =>
  Math.max(TRANSCRIPTION_TIMEOUT_FLOOR_MS, audioSeconds * LIMIT_PER_AUDIO_SECOND_MS);
