// Times are seconds on the note's timeline, unless a name says epoch milliseconds.
import { clamp } from '../../clamp.ts';
import type { Translate } from '../../translate.ts';
import { isEpochStamp, type StoredTranscriptSegment } from '../transcript/segmentFields.ts';
import { originOfLines } from '../transcript/timeline.ts';
import type { TranscriptTurn } from '../transcript/transcriptTurns.ts';

type Stamped = Pick<StoredTranscriptSegment, 'timestamp'>;
type EpochMs = number | null | undefined;

type Span = Pick<TranscriptTurn, 'start' | 'end'>;

/** Nobody is silent for longer in a meeting, so this was a break. */
export const LONGEST_PAUSE_SECONDS = 3600;

export const wholeMinutes = (seconds: number): number => Math.max(1, Math.round(seconds / 60));

export function formatDurationLabel(seconds: number, t: Translate): string {
  if (Math.round(seconds) < 60)
    return t('home.duration.secondsShort', { value: Math.max(1, Math.round(seconds)) });
  const count = wholeMinutes(seconds);
  if (count < 60) return t('notes.editor.durationMinutes', { count });
  const [hours, minutes] = [Math.floor(count / 60), count % 60];
  return minutes > 0
    ? t('notes.editor.durationHoursMinutes', { hours, minutes })
    : t('notes.editor.durationHours', { hours });
}

/** Stands still during the hours or days that pass before a meeting is resumed. */
export interface MeetingClock {
  /** What it shows at a time of the note. */
  at(seconds: number): number;
  /** The time of the note at which it shows that. */
  when(shown: number): number;
}

export function meetingClock(spans: readonly Span[]): MeetingClock {
  const pauses: Span[] = [];
  let reached = Infinity;
  for (const { start, end } of spans.toSorted((one, other) => one.start - other.start)) {
    if (start - reached > LONGEST_PAUSE_SECONDS) pauses.push({ start: reached, end: start });
    reached = reached === Infinity ? end : Math.max(reached, end);
  }
  return {
    at: (seconds) =>
      pauses.reduce((shown, { start, end }) => shown - clamp(seconds - start, 0, end - start), seconds),
    when: (shown) =>
      pauses.reduce((seconds, { start, end }) => (seconds > start ? seconds + end - start : seconds), shown),
  };
}

/** From the first word to the last, on the meeting's own clock. */
export function turnsSpanSeconds(turns: readonly Span[]): number {
  if (turns.length === 0) return 0;
  const { at } = meetingClock(turns);
  const first = turns.reduce((earliest, { start }) => Math.min(earliest, start), Infinity);
  const last = turns.reduce((latest, { end }) => Math.max(latest, end), -Infinity);
  return at(last) - at(first);
}

function earliestStamp(segments: readonly Stamped[], counts: (stamp: number) => boolean): number | null {
  return segments.reduce<number | null>(
    (earliest, { timestamp = Number.NaN }) =>
      counts(timestamp) ? Math.min(earliest ?? timestamp, timestamp) : earliest,
    null,
  );
}

/** When the first word was spoken. */
export function meetingStartEpochMs(segments: readonly Stamped[], audioOrigin: EpochMs): number | null {
  const live = earliestStamp(segments, isEpochStamp);
  const earliest = earliestStamp(segments, Number.isFinite);
  // A note that was resumed begins with its rebuilt part
  if (audioOrigin && earliest !== null && !isEpochStamp(earliest)) return audioOrigin + earliest * 1000;
  return live;
}

/** The zero on which `buildTurns` places the turns, given the same origin. */
export const timelineOriginEpochMs = (segments: readonly Stamped[], audioOrigin: EpochMs): number | null =>
  audioOrigin || (originOfLines(segments) ?? null);

/** What to add to a time that was stored against the anchor, to find it on the timeline that begins at the origin. */
export const anchorShiftSeconds = (anchor: EpochMs, origin: EpochMs): number =>
  anchor && origin ? (anchor - origin) / 1000 : 0;
