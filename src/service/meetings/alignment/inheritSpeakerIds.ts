import { isEpochStamp, type StoredTranscriptSegment } from '../../../shared/meetings/transcriptSegment.ts';
import { type AlignedSegment, REMOTE_PREFIX, ROOM_PREFIX } from './records.ts';

const VOTE_REACH_SECONDS = 1;

export interface Inheritance {
  /** What each cluster became in the last run; only when the clusters are the very same. */
  fixedIds?: Readonly<Record<string, string>> | undefined;
  /** Epoch milliseconds at which the note's audio begins. */
  origin?: number | null;
}

interface Voter {
  time: number;
  id: string;
  weight: number;
}

const SIDES = [
  { prefix: REMOTE_PREFIX, holds: (line: StoredTranscriptSegment) => line.source !== 'mic' },
  {
    prefix: ROOM_PREFIX,
    holds: (line: StoredTranscriptSegment) => line.source === 'mic' && line.speakerLocation === 'room',
  },
];

const numberOf = (id: string | undefined): number | null => {
  const digits = /^speaker_(\d+)$/.exec(id ?? '')?.[1];
  return digits === undefined ? null : Number(digits);
};

/**
 * Names hang on a note's speaker ids, and a pass numbers its clusters anew. So each cluster takes the id that spoke at
 * its times before, or one that nobody has had.
 */
export function inheritSpeakerIds(
  segments: readonly AlignedSegment[],
  previous: readonly StoredTranscriptSegment[],
  { fixedIds = {}, origin = null }: Inheritance,
): Record<string, string> {
  const free = new Set(
    previous.flatMap(({ speaker }) => (speaker && numberOf(speaker) !== null ? speaker : [])),
  );
  let nextNumber = Math.max(-1, ...[...free].map((id) => numberOf(id) ?? -1)) + 1;
  const ids: Record<string, string> = {};
  const claim = (cluster: string, id: string | undefined) => {
    if (id !== undefined && free.delete(id)) ids[cluster] = id;
  };
  const unnamed = (prefix: string) =>
    [...new Set(segments.map(({ speaker }) => speaker))].filter((id) => id.startsWith(prefix) && !ids[id]);

  for (const { prefix } of SIDES) for (const cluster of unnamed(prefix)) claim(cluster, fixedIds[cluster]);
  const secondsOf = clockOf(previous, origin);
  for (const { prefix, holds } of SIDES) {
    const voters = previous
      .filter(holds)
      .flatMap(({ speaker = '', timestamp, text }): Voter[] =>
        Number.isFinite(timestamp) && numberOf(speaker) !== null
          ? [{ time: secondsOf(timestamp ?? 0), id: speaker, weight: text?.length || 1 }]
          : [],
      );
    const ranked = unnamed(prefix)
      .map((cluster) => ({
        cluster,
        ...bestVote(
          segments.filter(({ speaker }) => speaker === cluster),
          voters,
        ),
      }))
      .sort((first, second) => second.weight - first.weight);
    for (const { cluster, id } of ranked) claim(cluster, id);
    for (const cluster of unnamed(prefix)) ids[cluster] = `speaker_${nextNumber++}`;
  }
  return ids;
}

/** A resumed note holds both clocks: rebuilt lines in seconds, then live ones in epoch milliseconds. */
function clockOf(
  lines: readonly StoredTranscriptSegment[],
  origin: number | null,
): (stamp: number) => number {
  const firstLive = lines.reduce(
    (first, { timestamp = 0 }) => (isEpochStamp(timestamp) ? Math.min(first, timestamp) : first),
    Number.POSITIVE_INFINITY,
  );
  return (stamp) => (isEpochStamp(stamp) ? (stamp - (origin ?? firstLive)) / 1000 : stamp);
}

function bestVote(
  segments: readonly AlignedSegment[],
  voters: readonly Voter[],
): { id?: string; weight: number } {
  const votes = new Map<string, number>();
  for (const { timestamp, end } of segments) {
    for (const { time, id, weight } of voters) {
      if (time < timestamp - VOTE_REACH_SECONDS || time > end + VOTE_REACH_SECONDS) continue;
      votes.set(id, (votes.get(id) ?? 0) + weight);
    }
  }
  const [id, weight = 0] = [...votes].sort((first, second) => second[1] - first[1])[0] ?? [];
  return { id, weight };
}
