import { isEpochStamp, type StoredTranscriptSegment } from '../../../shared/meetings/transcriptSegment.ts';
import type { AlignedSegment } from './records.ts';

/** Tells about how long a live line took, which has no end. */
const CHARACTERS_PER_SECOND = 15;

/** A line of the transcript that is replaced, in seconds of the note's audio. */
export interface PlacedLine {
  line: StoredTranscriptSegment;
  start: number;
  end: number;
}

/** A resumed note holds both clocks: rebuilt lines in seconds, then live ones in epoch milliseconds. */
export function placeLines(
  lines: readonly StoredTranscriptSegment[],
  origin: number | null = null,
): PlacedLine[] {
  const firstLive = lines.reduce(
    (first, { timestamp = 0 }) => (isEpochStamp(timestamp) ? Math.min(first, timestamp) : first),
    Number.POSITIVE_INFINITY,
  );
  const secondsOf = (stamp: number) => (isEpochStamp(stamp) ? (stamp - (origin ?? firstLive)) / 1000 : stamp);
  return lines.flatMap((line) => {
    const { timestamp, endTimestamp, text } = line;
    if (typeof timestamp !== 'number') return [];
    const start = secondsOf(timestamp);
    const end =
      typeof endTimestamp === 'number'
        ? secondsOf(endTimestamp)
        : start + (text?.length || 1) / CHARACTERS_PER_SECOND;
    return { line, start, end };
  });
}

/** Negative where they lie apart. */
export const sharedSeconds = ({ start, end }: PlacedLine, segment: AlignedSegment): number =>
  Math.min(end, segment.end) - Math.max(start, segment.timestamp);
