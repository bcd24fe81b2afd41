import { isNumber } from '../../../shared/looseJson.ts';
import { type MeetingAudioMeta, tracksOf } from '../../../shared/meetings/audioMeta.ts';
import { isEpochStamp } from '../../../shared/meetings/transcript/segmentFields.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import type { Transcript } from '../storedTranscript.ts';

// An invitation is evidence only for the part of a recording that lies inside its event.

/** "complete" is also the answer where a time is unknown. */
export type Coverage = 'complete' | 'incomplete';

/** A meeting that begins a little early or ends a little late is still the same meeting. */
export const COVERAGE_SLACK_MS = 600_000;

/** Epoch milliseconds. */
interface Span {
  start: number;
  end: number;
}

export interface RecordedSpan extends Span {
  source: 'audio' | 'duration' | 'transcript' | 'clock';
}

export interface RecordingFacts {
  meta?: Pick<MeetingAudioMeta, 'sessions'> | null;
  createdAt?: string | null;
  audioDurationSeconds?: number | null;
  transcript?: Transcript | null;
  /** When a recording that has just stopped ended. */
  endedAt?: number;
}

interface EventTimes {
  start_time: string;
  end_time: string;
  is_all_day?: number | boolean | null;
}

const earliest = (times: number[]) => times.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY);
const latest = (times: number[]) => times.reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY);

export function calendarCoverage(
  times: Record<'noteStart' | 'noteEnd' | 'eventStart' | 'eventEnd', number>,
): Coverage {
  const { noteStart, noteEnd, eventStart, eventEnd } = times;
  const overran = noteStart < eventStart - COVERAGE_SLACK_MS || noteEnd > eventEnd + COVERAGE_SLACK_MS;
  return overran && Object.values(times).every(isNumber) ? 'incomplete' : 'complete';
}

export function spanFromAudioMeta(meta: RecordingFacts['meta']): Span | null {
  const spans = (meta?.sessions ?? []).flatMap((session) =>
    tracksOf(session).flatMap(([, { startedAt, durationSeconds }]) => {
      const start = isNumber(startedAt) ? startedAt : session.startedAt;
      return isNumber(start) && isNumber(durationSeconds)
        ? [{ start, end: start + Math.max(0, durationSeconds) * 1000 }]
        : [];
    }),
  );
  if (spans.length === 0) return null;
  return { start: earliest(spans.map(({ start }) => start)), end: latest(spans.map(({ end }) => end)) };
}

function spanFromTranscript(transcript: Transcript, created: number | undefined): Span | null {
  const end = latest(transcript.flatMap((line) => [line.endTimestamp, line.timestamp].find(isNumber) ?? []));
  if (!isNumber(end)) return null;
  // The older lines of a resumed note count from its start.
  const startOf = (stamp: number) => (isEpochStamp(stamp) ? stamp : (created ?? Number.POSITIVE_INFINITY));
  if (isEpochStamp(end)) {
    return { start: earliest(transcript.flatMap((line) => line.timestamp ?? []).map(startOf)), end };
  }
  return created === undefined ? null : { start: created, end: created + end * 1000 };
}

/** When a recording ran, by the most reliable source there is. */
export function recordedSpan(facts: RecordingFacts): RecordedSpan | null {
  const { audioDurationSeconds: seconds, endedAt } = facts;
  const audio = spanFromAudioMeta(facts.meta);
  if (audio) return { ...audio, source: 'audio' };
  const start = parseDbTimestamp(facts.createdAt)?.getTime();
  if (start !== undefined && isNumber(seconds) && seconds > 0) {
    return { start, end: start + seconds * 1000, source: 'duration' };
  }
  const spoken = spanFromTranscript(facts.transcript ?? [], start);
  if (spoken) return { ...spoken, source: 'transcript' };
  return start !== undefined && isNumber(endedAt) && endedAt > start
    ? { start, end: endedAt, source: 'clock' }
    : null;
}

export function noteCalendarCoverage({
  event,
  span,
}: {
  event: EventTimes | null;
  span: Span | null;
}): Coverage {
  if (!event || !span || event.is_all_day) return 'complete';
  return calendarCoverage({
    noteStart: span.start,
    noteEnd: span.end,
    eventStart: Date.parse(event.start_time),
    eventEnd: Date.parse(event.end_time),
  });
}
