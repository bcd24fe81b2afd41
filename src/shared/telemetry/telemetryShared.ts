// What usage statistics tell of a dictation: families and ranges, never the value itself.

const MINUTE = 60_000;
const DURATION_LIMITS = [
  [10_000, '<10s'],
  [30_000, '10-30s'],
  [MINUTE, '30-60s'],
  [5 * MINUTE, '1-5m'],
  [15 * MINUTE, '5-15m'],
  [30 * MINUTE, '15-30m'],
  [60 * MINUTE, '30-60m'],
] as const;

export function durationBucket(milliseconds: number): string | null {
  if (!Number.isFinite(milliseconds) || milliseconds < 0) return null;
  return DURATION_LIMITS.find(([limit]) => milliseconds < limit)?.[1] ?? '60m+';
}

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
  settings: {
    readonly useLocalWhisper: boolean;
    readonly localTranscriptionProvider: string;
    readonly cloudTranscriptionProvider: string;
  },
  source = '',
): string {
  const fallback = FALLBACK_ENGINES[source];
  if (fallback) return fallback;
  if (settings.useLocalWhisper) return LOCAL_ENGINES[settings.localTranscriptionProvider] ?? 'other';
  const provider = settings.cloudTranscriptionProvider;
  return provider === 'custom' ? 'self_hosted' : provider || 'other';
}
