/*
 * Reduces durations, counts, settings and engines to the labels that usage statistics may carry.
 * Durations and counts are looked up in tables of ascending limits, and the lists of possible
 * labels are derived from the same tables, so the two cannot drift apart. The functions are pure
 * and share only these constants.
 */
import type { InferenceMode } from '../config/inferenceScopes.ts';

// What usage statistics tell: families, ranges and names of settings, never the value itself.

const MINUTE = 60_000;
/**
 * Each limit is exclusive, so 30 000 ms is already '30-60s'. The rows must ascend, because the
 * first one that fits is taken, and infinity at the end catches the rest.
 */
const DURATION_LIMITS = [
  [10_000, '<10s'],
  [30_000, '10-30s'],
  [MINUTE, '30-60s'],
  [5 * MINUTE, '1-5m'],
  [15 * MINUTE, '5-15m'],
  [30 * MINUTE, '15-30m'],
  [60 * MINUTE, '30-60m'],
  [Number.POSITIVE_INFINITY, '60m+'],
] as const;
export const DURATION_BUCKETS = DURATION_LIMITS.map(([, bucket]) => bucket);

/**
 * Here the number is the last count inside the range: 5 still gives '3-5', while 6 passes on to
 * the row of 10 and gives '6-10'.
 */
const COUNT_LIMITS = [
  [0, '0'],
  [1, '1'],
  [2, '2'],
  [5, '3-5'],
  [10, '6-10'],
  [Number.POSITIVE_INFINITY, '11+'],
] as const;
export const COUNT_BUCKETS = COUNT_LIMITS.map(([, bucket]) => bucket);

/** The settings whose change is counted. */
export const TELEMETRY_SETTING_KEYS = [
  'useLocalWhisper',
  'useCleanupModel',
  'useDictationAgent',
  'useDictationTranslation',
  'voiceAgentScreenContext',
  'autoPasteEnabled',
  'showTranscriptionPreview',
  'speakerDiarizationEnabled',
  'meetingProcessDetection',
  'notifyCalendarReminders',
  'dataRetentionEnabled',
  'noteFilesEnabled',
] as const;
type TelemetrySettingKey = (typeof TELEMETRY_SETTING_KEYS)[number];

export function durationBucket(milliseconds: number): (typeof DURATION_BUCKETS)[number] | null {
  // Without this check, -1 would pass as '<10s', since it lies below the first limit.
  if (!Number.isFinite(milliseconds) || milliseconds < 0) return null;
  return DURATION_LIMITS.find(([limit]) => milliseconds < limit)?.[1] ?? null;
}

export function countBucket(count: number): (typeof COUNT_BUCKETS)[number] | null {
  // A fraction such as 2.5 would otherwise be taken for '3-5'.
  if (!Number.isInteger(count) || count < 0) return null;
  return COUNT_LIMITS.find(([last]) => count <= last)?.[1] ?? null;
}

type SettingsSnapshot = Readonly<Partial<Record<TelemetrySettingKey, unknown>>>;

/**
 * Values are compared by identity, so an equal but newly made object counts as a change. If either
 * snapshot is missing, the result is empty.
 */
export const changedTelemetrySettingKeys = (
  previous: SettingsSnapshot | null | undefined,
  next: SettingsSnapshot | null | undefined,
): TelemetrySettingKey[] =>
  previous && next ? TELEMETRY_SETTING_KEYS.filter((key) => previous[key] !== next[key]) : [];

const FALLBACK_ENGINES: Readonly<Record<string, string>> = {
  'local-fallback': 'local_fallback',
  'openai-fallback': 'openai',
};
const LOCAL_ENGINES: Readonly<Record<string, string>> = {
  whisper: 'whisper',
  nvidia: 'parakeet',
  cohere: 'cohere',
};

/** The engine family of a dictation whose text came from `source`. */
export function dictationEngineFor(
  { mode, provider }: { readonly mode: InferenceMode; readonly provider: string },
  source = '',
): string {
  // This comes before the mode, because after a fallback the settings no longer tell which engine
  // made the text.
  const fallback = FALLBACK_ENGINES[source];
  if (fallback) return fallback;
  if (mode === 'local') return LOCAL_ENGINES[provider] ?? 'other';
  return mode === 'self-hosted' || provider === 'custom' ? 'self_hosted' : provider || 'other';
}
