import type {
  CalendarAvailabilityRequest,
  CalendarAvailabilityResult,
  CalendarEvent,
} from '../bridge/calendarRecords.ts';
import { parseAttendees } from './attendees.ts';
import {
  AVAILABILITY_OPTIONS,
  isExplicitOffsetRfc3339,
  USER_CORRECTABLE_ERRORS,
} from './availabilityRequest.ts';
import { type Interval, intervalOf } from './eventTime.ts';

export const MAX_AVAILABILITY_HORIZON_DAYS = 31;
export const MINUTE_MS = 60_000;
const PAST_START_TOLERANCE_MS = 5 * MINUTE_MS;

type Option = keyof typeof AVAILABILITY_OPTIONS;
type AvailabilityQuestion = Interval & Record<Option, number>;
type FreeTime = Pick<CalendarAvailabilityResult, 'availableSlots' | 'hasMore' | 'isEntireRangeFree'>;

function readInstant(request: CalendarAvailabilityRequest, name: 'start' | 'end'): number {
  if (isExplicitOffsetRfc3339(request[name])) return Date.parse(request[name]);
  throw new TypeError(`${name} must be an RFC3339 timestamp with an explicit UTC offset`);
}

function readOption(request: CalendarAvailabilityRequest, name: Option): number {
  const { minimum, maximum, default: usual } = AVAILABILITY_OPTIONS[name];
  const value = request[name] ?? usual;
  if (Number.isSafeInteger(value) && value >= minimum && value <= maximum) return value;
  throw new RangeError(`${name} must be an integer between ${minimum} and ${maximum}`);
}

function checkShape(request: unknown): void {
  if (typeof request !== 'object' || request === null || Array.isArray(request)) {
    throw new TypeError('Calendar availability request must be a plain object');
  }
  const known = ['start', 'end', ...Object.keys(AVAILABILITY_OPTIONS)];
  const stranger = Object.keys(request).find((key) => !known.includes(key));
  if (stranger !== undefined) throw new TypeError(`Unknown calendar availability option: ${stranger}`);
}

export function validateCalendarAvailabilityRequest(
  request: CalendarAvailabilityRequest,
  now: number,
): AvailabilityQuestion {
  checkShape(request);
  const [start, end] = [readInstant(request, 'start'), readInstant(request, 'end')];
  const options = {
    minimumSlotMinutes: readOption(request, 'minimumSlotMinutes'),
    bufferMinutes: readOption(request, 'bufferMinutes'),
    maxResults: readOption(request, 'maxResults'),
  };
  const horizon = new Date(now);
  horizon.setDate(horizon.getDate() + MAX_AVAILABILITY_HORIZON_DAYS);
  if (end <= start) throw new RangeError('end must be after start');
  if (start < now - PAST_START_TOLERANCE_MS) throw new RangeError(USER_CORRECTABLE_ERRORS.startTooFarInPast);
  if (end + options.bufferMinutes * MINUTE_MS > horizon.getTime())
    throw new RangeError(USER_CORRECTABLE_ERRORS.endBeyondHorizon);
  if (end <= now) throw new RangeError(USER_CORRECTABLE_ERRORS.endNotAfterNow);
  return { start: Math.max(start, now), end, ...options };
}

const plain = (text: unknown) => String(text).trim().toLowerCase();

export function blocksTime(event: CalendarEvent): boolean {
  const ownAnswers = parseAttendees(event).flatMap(({ self, responseStatus }) =>
    self === true ? [responseStatus] : [],
  );
  return (
    !['cancelled', 'canceled'].includes(plain(event.status)) &&
    ![event.self_response_status, ...ownAnswers].some((answer) => plain(answer) === 'declined') &&
    plain(event.availability_status) !== 'free'
  );
}

export const widened = ({ start, end }: Interval, minutes: number): Interval => ({
  start: start - minutes * MINUTE_MS,
  end: end + minutes * MINUTE_MS,
});

export const isoInterval = ({ start, end }: Interval) => ({
  start: new Date(start).toISOString(),
  end: new Date(end).toISOString(),
});

export function computeCalendarAvailability(
  events: readonly CalendarEvent[],
  question: AvailabilityQuestion,
): FreeTime {
  const busy = events
    .filter(blocksTime)
    .flatMap((event) => intervalOf(event) ?? [])
    .filter(({ start, end }) => end > start)
    .map((interval) => widened(interval, question.bufferMinutes))
    .filter(({ start, end }) => start < question.end && end > question.start)
    .sort((first, second) => first.start - second.start);
  const gaps: Interval[] = [];
  let cursor = question.start;
  for (const { start, end } of [...busy, { start: question.end, end: question.end }]) {
    if (start - cursor >= question.minimumSlotMinutes * MINUTE_MS) gaps.push({ start: cursor, end: start });
    cursor = Math.max(cursor, end);
  }
  return {
    availableSlots: gaps.slice(0, question.maxResults).map((gap) => ({
      ...isoInterval(gap),
      durationMinutes: Math.floor((gap.end - gap.start) / MINUTE_MS),
    })),
    hasMore: gaps.length > question.maxResults,
    isEntireRangeFree: busy.length === 0,
  };
}
