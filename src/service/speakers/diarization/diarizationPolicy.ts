import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { clamp } from '../../../shared/clamp.ts';

// The threshold is a cosine distance. Over a long recording one voice spreads wider than the short one's allows, and
// would come out as dozens of speakers.
export const DEFAULT_CLUSTER_THRESHOLD = 0.55;
export const LONG_AUDIO_CLUSTER_THRESHOLD = 0.8;
export const THRESHOLD_RAMP_START_SECONDS = 900;
export const THRESHOLD_RAMP_END_SECONDS = 3600;
/** A cluster with less speech is noise of the model, not a person. */
export const MIN_CLUSTER_TOTAL_SECONDS = 1;

export function clusterThresholdForDuration(seconds: number): number {
  if (!Number.isFinite(seconds) || seconds <= THRESHOLD_RAMP_START_SECONDS) return DEFAULT_CLUSTER_THRESHOLD;
  if (seconds >= THRESHOLD_RAMP_END_SECONDS) return LONG_AUDIO_CLUSTER_THRESHOLD;
  const along =
    (seconds - THRESHOLD_RAMP_START_SECONDS) / (THRESHOLD_RAMP_END_SECONDS - THRESHOLD_RAMP_START_SECONDS);
  return DEFAULT_CLUSTER_THRESHOLD + (LONG_AUDIO_CLUSTER_THRESHOLD - DEFAULT_CLUSTER_THRESHOLD) * along;
}

export function resolveClusterThreshold(seconds: number, requested?: unknown): number {
  const threshold = requested === null || requested === '' ? Number.NaN : Number(requested);
  return Number.isFinite(threshold) ? clamp(threshold, 0, 1) : clusterThresholdForDuration(seconds);
}

/** Seconds of each speaker, in the order in which they first appear. */
export function talkSeconds(turns: readonly DiarizationSegment[]): Map<string, number> {
  const totals = new Map<string, number>();
  for (const { speaker, start, end } of turns) totals.set(speaker, (totals.get(speaker) ?? 0) + end - start);
  return totals;
}

export function dropNegligibleClusters(
  turns: DiarizationSegment[],
  leastSeconds = MIN_CLUSTER_TOTAL_SECONDS,
): DiarizationSegment[] {
  const totals = talkSeconds(turns);
  const kept = turns.filter(({ speaker }) => (totals.get(speaker) ?? 0) >= leastSeconds);
  return kept.length > 0 ? kept : turns;
}

/** Keeps those who talk most. The turns of all others go to the one who talks most of all. */
export function capSpeakerClusters(turns: DiarizationSegment[], cap?: number | null): DiarizationSegment[] {
  const ranked = [...talkSeconds(turns)].sort(([, a], [, b]) => b - a).map(([speaker]) => speaker);
  const [top] = ranked;
  if (!cap || top === undefined || ranked.length <= cap) return turns;
  const kept = new Set(ranked.slice(0, cap));
  return turns.map((turn) => (kept.has(turn.speaker) ? turn : { ...turn, speaker: top }));
}

/** Gives the diarizer's labels a note's speaker ids, in the order in which they first appear. */
export function renumberSpeakers(
  turns: readonly DiarizationSegment[],
  firstNumber = 0,
): DiarizationSegment[] {
  const labels = [...talkSeconds(turns).keys()];
  return turns.map((turn) => ({ ...turn, speaker: `speaker_${firstNumber + labels.indexOf(turn.speaker)}` }));
}
