import { clamp } from '../clamp.ts';

/** How the whisper server tells speech from silence. Every record keeps the order of these rows. */
export const VAD_LIMITS = {
  /** Probability at which a frame counts as speech. */
  threshold: { min: 0.1, max: 0.95, round: false },
  minSpeechDurationMs: { min: 50, max: 2000, round: true },
  minSilenceDurationMs: { min: 50, max: 2000, round: true },
  maxSpeechDurationS: { min: 5, max: 120, round: true },
  speechPadMs: { min: 0, max: 1000, round: true },
  samplesOverlap: { min: 0, max: 0.95, round: false },
} as const;

export type VadField = keyof typeof VAD_LIMITS;
export type WhisperVadConfig = Record<VadField, number>;

export const DEFAULT_WHISPER_VAD_CONFIG: Readonly<WhisperVadConfig> = {
  threshold: 0.5,
  minSpeechDurationMs: 250,
  minSilenceDurationMs: 200,
  maxSpeechDurationS: 30,
  speechPadMs: 100,
  // With more, what is said on both sides of a pause is written twice.
  samplesOverlap: 0.1,
};

/**
 * Whether silence is skipped at all, by context. Dictation keeps it: with long pauses the detector can strip the
 * speech itself, and the recogniser then fills the gap with words of the dictionary it was primed with.
 */
export const DEFAULT_VAD_SWITCHES = {
  dictationSileroEnabled: false,
  noteRecordingSileroEnabled: true,
  meetingSileroEnabled: true,
};
type VadSwitches = typeof DEFAULT_VAD_SWITCHES;
export type VadContext = 'dictation' | 'noteRecording' | 'meeting';
export type WhisperVadSettings = VadSwitches & WhisperVadConfig;

/** Makes one value valid. What cannot be read as a number becomes the default. */
export function clampVadField(field: VadField, value: unknown): number {
  const { min, max, round } = VAD_LIMITS[field];
  const number =
    value === null || (typeof value === 'string' && value.trim() === '') ? Number.NaN : Number(value);
  if (!Number.isFinite(number)) return DEFAULT_WHISPER_VAD_CONFIG[field];
  const limited = clamp(number, min, max);
  return round ? Math.round(limited) : limited;
}

/** Exactly the six values, each valid. */
export function sanitizeWhisperVadConfig(
  input: Readonly<Partial<Record<VadField, unknown>>> = {},
): WhisperVadConfig {
  const fields = Object.keys(VAD_LIMITS) as VadField[];
  return Object.fromEntries(
    fields.map((field) => [field, clampVadField(field, input[field])]),
  ) as WhisperVadConfig;
}

/** Whether voice activity is on. Only an exact `true` switches it on for dictation, only an exact `false` off elsewhere. */
export function resolveContextSileroEnabled(
  settings: Readonly<Partial<Record<keyof VadSwitches, unknown>>> = {},
  context: VadContext = 'dictation',
): boolean {
  switch (context) {
    case 'dictation':
      return settings.dictationSileroEnabled === true;
    case 'noteRecording':
      return settings.noteRecordingSileroEnabled !== false;
    case 'meeting':
      return settings.meetingSileroEnabled !== false;
    default:
      return true;
  }
}
