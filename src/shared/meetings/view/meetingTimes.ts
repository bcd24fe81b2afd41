// Times are seconds on the note's timeline, unless a name says epoch milliseconds.
import type { Translate } from '../../translate.ts';
import type { TranscriptTurn } from '../transcript/transcriptTurns.ts';
import { isEpochStamp, type StoredTranscriptSegment } from '../transcriptSegment.ts';

type Stamped = Pick<StoredTranscriptSegment, 'timestamp'>;
type EpochMs = number | null | undefined;

const LONGEST_PAUSE_SECONDS = 3600;

export const wholeMinutes = (seconds: number): number => Math.max(1, Math.round(seconds / 60));

export function formatDurationLabel(seconds: number, t: Translate): string {
  const count = wholeMinutes(seconds);
  if (count < 60) return t('notes.editor.durationMinutes', { count });
  const [hours, minutes] = [Math.floor(count / 60), count % 60];
  return minutes > 0
    ? t('notes.editor.durationHoursMinutes', { hours, minutes })
    : t('notes.editor.durationHours', { hours });
}

/** From the first word to the last, without the hours or days that passed before a meeting was resumed. */
export function turnsSpanSeconds(turns: readonly Pick<TranscriptTurn, 'start' | 'end'>[]): number {
  let seconds = 0;
  let reached = -Infinity;
  for (const { start, end } of [...turns].sort((one, other) => one.start - other.start)) {
    const from = start - reached > LONGEST_PAUSE_SECONDS ? start : reached;
    reached = Math.max(from, end);
    seconds += reached - from;
  }
  return seconds;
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
  audioOrigin || earliestStamp(segments, isEpochStamp);

/** What to add to a time that was stored against the anchor, to find it on the timeline that begins at the origin. */
export const anchorShiftSeconds = (anchor: EpochMs, origin: EpochMs): number =>
  anchor && origin ? (anchor - origin) / 1000 : 0;
