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

/** Until when the lines run that a pass has written. They count seconds already. */
export const rebuiltSeconds = (segments: readonly Timed[]): number =>
  segments.reduce((last, { timestamp = 0, endTimestamp = 0 }) => {
    const ends = [timestamp, endTimestamp].filter((stamp) => Number.isFinite(stamp) && !isEpochStamp(stamp));
    return Math.max(last, ...ends);
  }, 0);

/**
 * The zero of a note's seconds where its sound doesn't say it, as that is gone or on another device: what was recorded after a
 * pass follows the rebuilt part. Undefined without live lines.
 */
export function originOfLines(segments: readonly Timed[]): number | undefined {
  const earliest = earliestEpochStamp(segments);
  return earliest === undefined ? undefined : earliest - rebuiltSeconds(segments) * 1000;
}

/** Lines in time order, each with an end: its own, or one guessed from its words. */
export function toTimeline<Segment extends Timed>(
  segments: readonly Segment[],
  originEpochMs?: number | null,
): TimedSegment<Segment>[] {
  const origin = originEpochMs ?? originOfLines(segments);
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
