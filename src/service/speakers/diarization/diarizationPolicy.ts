import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { clamp } from '../../../shared/clamp.ts';

/** A cluster with less speech is noise of the model, not a person. */
export const MIN_CLUSTER_TOTAL_SECONDS = 1;

/** A cosine distance that somebody asks for. The diarizer has its own. */
export function requestedThreshold(given: unknown): number | undefined {
  const threshold = given === null || given === '' ? Number.NaN : Number(given);
  return Number.isFinite(threshold) ? clamp(threshold, 0, 1) : undefined;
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
