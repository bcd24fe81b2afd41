import { isEpochStamp, type TranscriptSegment } from './segmentFields.ts';

type Timed = Partial<Pick<TranscriptSegment, 'text' | 'timestamp' | 'endTimestamp'>>;

/** `start` and `end` are seconds on the clock that transcript, player and speaker bar share. */
export type TimedSegment<Segment = TranscriptSegment> = Segment & { start: number; end: number };

const SECONDS_PER_WORD = 0.35;
const MIN_SEGMENT_SECONDS = 0.6;

const countWords = (text: string | null | undefined): number =>
  (text ?? '').split(/\s+/).filter((piece) => /[\p{L}\p{N}]/u.test(piece)).length;

/** How long it takes to say. */
export const spokenSeconds = (text: string | null | undefined): number =>
  Math.max(MIN_SEGMENT_SECONDS, countWords(text) * SECONDS_PER_WORD);

const earliestEpochStamp = (segments: readonly Timed[]): number | undefined =>
  segments.reduce<number | undefined>(
    (earliest, { timestamp = 0 }) =>
      isEpochStamp(timestamp) ? Math.min(earliest ?? timestamp, timestamp) : earliest,
    undefined,
  );

/** Lines in time order, each with an end: its own, or one guessed from its words. */
export function toTimeline<Segment extends Timed>(
  segments: readonly Segment[],
  originEpochMs?: number | null,
): TimedSegment<Segment>[] {
  const earliest = earliestEpochStamp(segments);
  const origin = earliest === undefined ? undefined : (originEpochMs ?? earliest);
  const toSeconds = (stamp: number | undefined) => {
    if (stamp === undefined || !Number.isFinite(stamp)) return undefined;
    return origin !== undefined && isEpochStamp(stamp) ? (stamp - origin) / 1000 : stamp;
  };
  let latestStart = 0;
  const placed = segments.map((segment) => {
    latestStart = toSeconds(segment.timestamp) ?? latestStart;
    // Set afterwards, as new fields behind a copy make it many times as slow
    const line = { start: 0, end: 0, ...segment };
    line.start = latestStart;
    line.end = toSeconds(segment.endTimestamp) ?? Number.NaN;
    return line;
  });
  placed.sort((a, b) => a.start - b.start);
  for (const [position, line] of placed.entries()) {
    if (line.end >= line.start) continue;
    const guess = line.start + spokenSeconds(line.text);
    const nextStart = placed[position + 1]?.start ?? line.start;
    line.end = nextStart > line.start ? Math.min(guess, nextStart) : guess;
  }
  return placed;
}

/** A place in the sound: "mm:ss", and "h:mm:ss" from one hour on. */
export function formatTimecode(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0;
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  const hours = Math.floor(whole / 3600);
  const rest = `${twoDigits(Math.floor(whole / 60) % 60)}:${twoDigits(whole % 60)}`;
  return hours > 0 ? `${hours}:${rest}` : rest;
}
