import { attempt } from '../attempt.ts';
import type { CalendarEvent } from '../bridge/calendarRecords.ts';
import type { HomeNote, HomeTick } from '../bridge/home.ts';
import { hasOtherAttendees } from '../calendar/attendees.ts';
import { type Interval, parseEventTime } from '../calendar/eventTime.ts';
import { getMeetingJoinUrl } from '../calendar/meetingJoinUrl.ts';
import { clamp } from '../clamp.ts';
import { noteStartMs } from './activityFeed.ts';
import { startOfDay } from './days.ts';
import { HOUR_MS, MINUTE_MS } from './formats.ts';

// `x` and `width` are percentages of the ribbon.

interface Band extends Interval {
  key: string;
  style: 'recorded' | 'past' | 'next' | 'live';
  label: string;
  noteId: number | null;
  event: CalendarEvent | null;
  joinUrl: string | null;
}

export interface TimelineBand extends Band {
  row: 0 | 1;
  x: number;
  width: number;
}

export interface TimelineTick extends Omit<HomeTick, 'at'> {
  at: number;
  x: number;
  /** In pixels. */
  height: number;
  latest: boolean;
}

export interface HourMark {
  at: number;
  x: number;
}

export interface DayTimeline extends Interval {
  nowX: number;
  ticks: TimelineTick[];
  bands: TimelineBand[];
  hours: HourMark[];
}

interface DayFacts {
  now: Date;
  ticks: readonly HomeTick[];
  events: readonly CalendarEvent[];
  todayNotes: readonly HomeNote[];
  /** Leaves out events that have neither a link nor a recording. */
  callsOnly?: boolean;
}

type Call = Interval & { event: CalendarEvent; joinUrl: string | null };
type Recording = Interval & { note: HomeNote };
type Position = (time: number) => number;

const CORE_HOURS = { from: 9, to: 19 };
const MIN_BAND_MS = 10 * MINUTE_MS;
const MIN_BAND_WIDTH = 0.6;
/** Of an hour from the present time, whose text is the longest. */
const HOUR_MARK_CLEARANCE = 8;
const JOIN_LEAD_MS = 10 * MINUTE_MS;
const TICK_HEIGHT = { least: 8, range: 26 };

export function eventSpan(event: CalendarEvent): Interval | null {
  const start = parseEventTime(event.start_time, true);
  const end = parseEventTime(event.end_time, true);
  return start !== null && end !== null && end > start ? { start, end } : null;
}

export function isJoinable(event: CalendarEvent, now: Date): boolean {
  const span = eventSpan(event);
  return span !== null && now.getTime() >= span.start - JOIN_LEAD_MS && now.getTime() < span.end;
}

function callOf(event: CalendarEvent): Call[] {
  const [span, joinUrl] = [eventSpan(event), getMeetingJoinUrl(event)];
  return span && (joinUrl || hasOtherAttendees(event)) ? [{ ...span, event, joinUrl }] : [];
}

function recordingOf(note: HomeNote): Recording[] {
  const start = noteStartMs(note);
  return start === undefined ? [] : [{ start, end: start + Math.max(0, note.durationMs), note }];
}

/** A note goes with the event that it names, or else with the first free one that it overlaps. */
function matchNotes(calls: readonly Call[], recordings: readonly Recording[]) {
  const noteIds = new Map<Call, number>();
  const takes = (find: (recording: Recording, call: Call) => boolean) => (recording: Recording) => {
    const call = calls.find((candidate) => find(recording, candidate));
    if (call) noteIds.set(call, recording.note.id);
    return !call;
  };
  const unmatched = recordings
    .filter(takes(({ note }, { event }) => note.calendarEventId === event.id))
    .filter(
      takes(
        ({ start, end }, call) =>
          !noteIds.has(call) && start < call.end && Math.max(end, start + 1) > call.start,
      ),
    );
  return { noteIds, unmatched };
}

const layoutEnd = ({ start, end }: Interval): number => Math.max(end, start + MIN_BAND_MS);

function styleByTime({ start, end }: Interval, now: number): Band['style'] {
  if (end <= now) return 'past';
  return start > now ? 'next' : 'live';
}

function bandsOf({ now, events, todayNotes, callsOnly = true }: DayFacts): Band[] {
  const calls = events.flatMap(callOf);
  const { noteIds, unmatched } = matchNotes(calls, todayNotes.flatMap(recordingOf));
  const ofEvents = calls
    .filter((call) => !callsOnly || call.joinUrl || noteIds.has(call))
    .map(
      (call): Band => ({
        ...call,
        key: `event:${call.event.id}`,
        style: noteIds.has(call) ? 'recorded' : styleByTime(call, now.getTime()),
        label: call.event.summary ?? '',
        noteId: noteIds.get(call) ?? null,
      }),
    );
  const ofNotes = unmatched.map(
    ({ note, ...span }): Band => ({
      start: span.start,
      end: layoutEnd(span),
      key: `note:${note.id}`,
      style: 'recorded',
      label: note.title,
      noteId: note.id,
      event: null,
      joinUrl: null,
    }),
  );
  return [...ofEvents, ...ofNotes];
}

/** The working day, widened in whole hours to hold all these times, as far as the day goes. */
function windowOver(times: readonly number[], now: Date): Interval {
  const midnight = startOfDay(now).getTime();
  const hours = times.map((time) => (time - midnight) / HOUR_MS);
  const from = Math.floor(Math.min(CORE_HOURS.from, ...hours));
  const to = Math.ceil(Math.max(CORE_HOURS.to, ...hours));
  return {
    start: midnight + Math.max(0, from) * HOUR_MS,
    end: Math.min(midnight + to * HOUR_MS, startOfDay(now, 1).getTime()),
  };
}

function placeBands(bands: readonly Band[], position: Position): TimelineBand[] {
  let upperRowEnd = Number.NEGATIVE_INFINITY;
  return bands
    .toSorted((a, b) => a.start - b.start || b.end - a.end)
    .map((band) => {
      const row = band.start >= upperRowEnd ? 0 : 1;
      if (row === 0) upperRowEnd = layoutEnd(band);
      const x = position(band.start);
      return { ...band, row, x, width: Math.max(MIN_BAND_WIDTH, position(layoutEnd(band)) - x) };
    });
}

function placeTicks(ticks: ReadonlyArray<Omit<HomeTick, 'at'> & { at: number }>, position: Position) {
  const mostWords = Math.max(1, ...ticks.map(({ words }) => words));
  const latest = Math.max(...ticks.map(({ at }) => at));
  return ticks.map(
    (tick): TimelineTick => ({
      ...tick,
      x: position(tick.at),
      height: Math.round(TICK_HEIGHT.least + TICK_HEIGHT.range * Math.sqrt(tick.words / mostWords)),
      latest: tick.at === latest,
    }),
  );
}

function hourMarks({ start, end }: Interval, position: Position, nowX: number): HourMark[] {
  const step = (end - start > 12 * HOUR_MS ? 3 : 2) * HOUR_MS;
  return Array.from({ length: Math.floor((end - start) / step) + 1 }, (_, index) => start + index * step)
    .map((at) => ({ at, x: position(at) }))
    .filter(({ x }) => Math.abs(x - nowX) >= HOUR_MARK_CLEARANCE);
}

export function buildDayTimeline(facts: DayFacts): DayTimeline {
  const { now } = facts;
  const bands = bandsOf(facts);
  const ticks = facts.ticks
    .map((tick) => ({ ...tick, at: Date.parse(tick.at) }))
    .filter(({ at }) => !Number.isNaN(at));
  const times = [
    now.getTime(),
    ...ticks.map(({ at }) => at),
    ...bands.flatMap(({ start, end }) => [start, end]),
  ];
  const { start, end } = windowOver(times, now);
  const position: Position = (time) => ((clamp(time, start, end) - start) / (end - start)) * 100;
  const nowX = position(now.getTime());
  return {
    start,
    end,
    nowX,
    ticks: placeTicks(ticks, position),
    bands: placeBands(bands, position),
    hours: hourMarks({ start, end }, position, nowX),
  };
}

/** "9 AM", "11", "1 PM": the half of the day is named only where it changes. */
export function hourLabels(marks: readonly HourMark[], locale: string): string[] {
  const plainHours = marks.map(({ at }) => String(new Date(at).getHours()));
  return attempt(() => {
    const format = new Intl.DateTimeFormat(locale, { hour: 'numeric' });
    const part = (at: number | undefined, wanted: string) =>
      at === undefined ? undefined : format.formatToParts(at).find(({ type }) => type === wanted)?.value;
    return marks.map(({ at }, index) =>
      part(at, 'dayPeriod') === part(marks[index - 1]?.at, 'dayPeriod')
        ? (part(at, 'hour') ?? '')
        : format.format(at),
    );
  }, plainHours);
}
