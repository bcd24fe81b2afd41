import type { AnalyticsMode } from '../bridge/home.ts';
import type { InferenceMode } from '../config/inferenceScopes.ts';
import { isUnspaced } from '../unspaced.ts';

// How a dictation is counted. Counters made when it ends and those rebuilt from the history must agree.

const countByWhiteSpace = (text: string): number => text.split(/\s+/).filter(Boolean).length;

/** Where no blanks part them, words have to be found. */
export function countSpokenWords(text: string): number {
  if (!isUnspaced(text)) return countByWhiteSpace(text);
  const segments = new Intl.Segmenter('und', { granularity: 'word' }).segment(text);
  return [...segments].filter(({ isWordLike }) => isWordLike).length || countByWhiteSpace(text);
}

/** The day in local time, as YYYY-MM-DD. */
export function localDateKey(instant = new Date()): string {
  const [month, day] = [instant.getMonth() + 1, instant.getDate()].map((part) =>
    String(part).padStart(2, '0'),
  );
  return `${instant.getFullYear()}-${month}-${day}`;
}

function modeOfProvider(provider: string): AnalyticsMode {
  if (!provider) return 'unknown';
  if (provider.startsWith('local')) return 'local';
  return provider.includes('self-hosted') || provider === 'lan' ? 'self_hosted' : 'byok';
}

const ANALYTICS_MODES: Readonly<Record<InferenceMode, AnalyticsMode>> = {
  local: 'local',
  'self-hosted': 'self_hosted',
  providers: 'byok',
};

/** Where a dictation was transcribed. What really ran counts more than what is chosen. */
export function resolveAnalyticsMode(chosen: InferenceMode, provider = ''): AnalyticsMode {
  const ran = modeOfProvider(provider);
  const isSure = ran === 'local' || ran === 'self_hosted' || provider.endsWith('-fallback');
  return isSure ? ran : ANALYTICS_MODES[chosen];
}

/** The history does not tell whose key a provider was asked with. */
export function inferHistoricalAnalyticsMode(provider: string | null): AnalyticsMode {
  const mode = modeOfProvider(provider ?? '');
  return mode === 'byok' ? 'unknown' : mode;
}
