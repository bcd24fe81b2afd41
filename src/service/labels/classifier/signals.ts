import type { LabelSignal } from '../../../shared/bridge/labelRecords.ts';
import type { FeatureInfo } from './noteFeatures.ts';

/** Of the decided notes that have a feature (`n`), those that carry the label (`pos`). */
export interface Evidence {
  pos: number;
  n: number;
}

export type WeighedSignal = LabelSignal & Evidence & { precision: number; contribution: number };

export const THRESHOLDS = {
  SMOOTHING: 1,
  MIN_SUPPORT: 2,
  MIN_PRECISION: 0.6,
  SUGGEST_SCORE: 0.5,
  AUTO_SCORE: 0.9,
  AUTO_PRECISION: 0.95,
  AUTO_MIN_SUPPORT: 3,
  AUTO_MIN_EXAMPLES: 5,
  SOLO_MIN_SUPPORT: 3,
  MAX_SUGGESTIONS: 2,
  MAX_REASONS: 3,
  KNN_K: 5,
  KNN_MIN_SIMILARITY: 0.55,
} as const;

/** The kinds of one group tell the same story, so only the strongest of them counts. */
export const FEATURE_KINDS: Readonly<Record<FeatureInfo['kind'], { weight: number; group: string }>> = {
  email: { weight: 1, group: 'people' },
  domain: { weight: 0.9, group: 'people' },
  speaker: { weight: 1, group: 'voices' },
  title: { weight: 0.9, group: 'title' },
  word: { weight: 0.7, group: 'title' },
  topic: { weight: 0.5, group: 'topic' },
  app: { weight: 0.25, group: 'app' },
};

export const TOPIC_FEATURE = 'topic';

/** To four places, halves upward, also where a half has no exact binary form. */
export const rounded = (value: number): number => Math.round(value * 1e4 + 1e-8) / 1e4;

/**
 * Null while the evidence is too thin or too mixed. A stored reason is compared as text from pass to pass, so the
 * order of these keys is fixed.
 */
export function weighSignal(
  feature: string,
  { kind, label, count }: FeatureInfo,
  { pos, n }: Evidence,
): WeighedSignal | null {
  if (pos < THRESHOLDS.MIN_SUPPORT || pos / n < THRESHOLDS.MIN_PRECISION) return null;
  return {
    kind,
    feature,
    label,
    ...(count !== undefined && { count }),
    pos,
    n,
    precision: rounded(pos / n),
    contribution: rounded((FEATURE_KINDS[kind].weight * pos) / (n + THRESHOLDS.SMOOTHING)),
  };
}

/** The strongest first. */
export const compareSignals = (one: WeighedSignal, other: WeighedSignal): number =>
  other.contribution - one.contribution || other.pos - one.pos || (one.feature < other.feature ? -1 : 1);

/** In their order, no more than `most` of each sort. */
export function strongestOfEach(
  signals: readonly WeighedSignal[],
  sortOf: (signal: WeighedSignal) => string,
  most: number,
): WeighedSignal[] {
  const taken = new Map<string, number>();
  return signals.toSorted(compareSignals).filter((signal) => {
    const before = taken.get(sortOf(signal)) ?? 0;
    taken.set(sortOf(signal), before + 1);
    return before < most;
  });
}
