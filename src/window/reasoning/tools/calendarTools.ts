/*
 * Tells the model of the user's coming events and of his free time, both asked of the bridge. The
 * events tool turns a named range into minutes from now and trims the answer to it. The
 * availability tool first checks the model's arguments, then the calendar's answer, and passes on
 * facts with local times spelled out, so that the model has nothing to calculate. The limits and
 * defaults in `AVAILABILITY_OPTIONS` serve the tool's schema, the check and the reported query
 * alike.
 */
import type {
  CalendarAvailabilityInterval,
  CalendarAvailabilityRequest,
  CalendarAvailabilityResult,
} from '../../../shared/bridge/calendarRecords.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import {
  AVAILABILITY_OPTIONS,
  isExplicitOffsetRfc3339,
  USER_CORRECTABLE_ERRORS,
} from '../../../shared/calendar/availabilityRequest.ts';
import { getMeetingJoinUrl } from '../../../shared/calendar/meetingJoinUrl.ts';
import { type Fields, textOf } from '../../../shared/looseJson.ts';
import { localMoment } from '../../../shared/notes/localMoment.ts';
import {
  type AgentTool,
  type AgentToolResult,
  answering,
  described,
  failed,
  failedWith,
  parameters,
  shown,
  succeeded,
} from './agentTool.ts';

export type CalendarBridge = Pick<Bridge, 'gcalGetUpcomingEvents' | 'calendarGetAvailability'>;

const MINUTE_MS = 60_000;
const WEEK_MINUTES = 7 * 24 * 60;

/** In epoch milliseconds, this many local days from today. */
function midnight(days: number): number {
  // `Date` carries days past the end of a month into the next, so 31 January plus 1 is 1 February.
  // Counting in calendar days also holds where a clock change makes a day of 23 or 25 hours.
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + days).getTime();
}

function calendarRangeMinutes(range: string): number {
  // Seven times 24 hours from now, not up to the end of a calendar day as for the other two.
  if (range === 'week') return WEEK_MINUTES;
  // One millisecond before the midnight that ends the range. At 14:00, 'today' gives just under
  // 600 minutes, rounded up to 600. In the day's last millisecond the difference is 0, and the
  // lower bound makes it 1.
  const lastMoment = midnight(range === 'tomorrow' ? 2 : 1) - 1;
  return Math.max(1, Math.ceil((lastMoment - Date.now()) / MINUTE_MS));
}

export const calendarEventsTool = (bridge: CalendarBridge): AgentTool => ({
  name: 'get_calendar_events',
  // Anybody can send an invitation
  bringsOthersWords: 'always',
  description:
    "Get the upcoming events in the user's connected calendars, with their times and the links to join them.",
  plainly: "List the events in the user's calendars.",
  parameters: parameters({
    timeRange: {
      ...described('string', 'The time range to list (default "today")'),
      enum: ['today', 'tomorrow', 'week'],
    },
  }),
  execute: answering('eventsFailed', async ({ timeRange }) => {
    // The argument may be anything, so whatever is not one of the other two ranges counts as
    // today.
    const range = timeRange === 'tomorrow' || timeRange === 'week' ? timeRange : 'today';
    const answer = await bridge.gcalGetUpcomingEvents(calendarRangeMinutes(range));
    if (!answer.success) return failed('eventsFailed');
    // The bridge is given only a number of minutes from now, so a request for tomorrow brings the
    // rest of today too. An event that ends at midnight or earlier is dropped; one that runs on
    // past midnight stays.
    const events = answer.events
      .filter(({ end_time }) => range !== 'tomorrow' || Date.parse(end_time) > midnight(1))
      .map((event) => ({
        summary: event.summary || '(No title)',
        start: event.is_all_day ? event.start_time : localMoment(event.start_time),
        end: event.is_all_day ? event.end_time : localMoment(event.end_time),
        joinUrl: getMeetingJoinUrl(event),
      }));
    // Chooses between the two texts of a range, such as `events.today.none` and
    // `events.today.found`.
    const found = events.length === 0 ? 'none' : 'found';
    return succeeded(events, shown(`events.${range}.${found}`, { count: events.length }));
  }),
});

type Option = keyof typeof AVAILABILITY_OPTIONS;

const NO_AVAILABILITY = 'availabilityFailed';

/**
 * Refuses a number sent as text, a fraction and NaN, for none of them is a safe integer.
 */
const isWholeFrom = (minimum: number, value: unknown) =>
  Number.isSafeInteger(value) && Number(value) >= minimum;
/**
 * An empty interval is none. A date that cannot be parsed becomes NaN, and the comparison with it
 * is false.
 */
const isInterval = ({ start, end }: CalendarAvailabilityInterval) => Date.parse(start) < Date.parse(end);

function isOption([name, value]: [string, unknown]): boolean {
  // Looks at own names only, so an inherited one such as `toString` does not pass for an option.
  if (!Object.hasOwn(AVAILABILITY_OPTIONS, name)) return false;
  const { minimum, maximum } = AVAILABILITY_OPTIONS[name as Option];
  // Models send null for what they leave out, so null is allowed here and dropped later.
  return value === null || (isWholeFrom(minimum, value) && Number(value) <= maximum);
}

/**
 * One bad field refuses the whole request, an unknown option too; nothing is corrected silently.
 */
function validateAvailabilityToolRequest({
  start,
  end,
  ...options
}: Fields): CalendarAvailabilityRequest | null {
  const range = { start: textOf(start).trim(), end: textOf(end).trim() };
  const given = Object.entries(options);
  const isValid =
    Object.values(range).every(isExplicitOffsetRfc3339) && isInterval(range) && given.every(isOption);
  // Without the nulls, an option that was not given is missing from the request.
  return isValid ? { ...range, ...Object.fromEntries(given.filter(([, value]) => value !== null)) } : null;
}

/** Spelled out, because models miscalculate weekdays and offsets. */
function localTime(instant: string, timeZone: string) {
  // For 12:05 UTC on 29 February 2024 in Europe/Berlin this gives the date 2024-02-29, Thursday,
  // 1:05 PM and GMT+1.
  const parts = new Intl.DateTimeFormat('en-US', {
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    weekday: 'long',
    hour: 'numeric',
    minute: '2-digit',
    timeZoneName: 'shortOffset',
  }).formatToParts(new Date(instant));
  // The separators share the type `literal` and overwrite one another, which does no harm, as they
  // are not used.
  const part = Object.fromEntries(parts.map(({ type, value }) => [type, value]));
  return {
    date: `${part.year}-${part.month}-${part.day}`,
    weekday: part.weekday,
    time: `${part.hour}:${part.minute} ${part.dayPeriod}`,
    timeZoneName: part.timeZoneName,
  };
}

function describeSlots({
  availableSlots: { length },
  isEntireRangeFree,
}: CalendarAvailabilityResult): string {
  // Comes first, so that an answer without slots is not called free, whatever `isEntireRangeFree`
  // says.
  if (length === 0) return shown('noSlots');
  if (isEntireRangeFree) return shown('noConflicts');
  return shown('foundSlots', { count: length });
}

function factsOf(
  availability: CalendarAvailabilityResult,
  request: CalendarAvailabilityRequest,
): AgentToolResult {
  const { range, timezone, availableSlots, hasMore, isEntireRangeFree, coverage } = availability;
  // The calendar's answer is checked as strictly as the model's request: a single slot that is
  // empty, reversed or shorter than a minute spoils it all, since the model is told to repeat
  // these facts exactly.
  const areSlots = availableSlots.every((slot) => isInterval(slot) && isWholeFrom(1, slot.durationMinutes));
  if (!timezone || !isInterval(range) || !areSlots || !isWholeFrom(1, coverage.lookaheadDays)) {
    return failed(NO_AVAILABILITY);
  }
  const local = ({ start, end }: CalendarAvailabilityInterval) => ({
    start: localTime(start, timezone),
    end: localTime(end, timezone),
  });
  const defaults = Object.entries(AVAILABILITY_OPTIONS).map(([name, option]) => [name, option.default]);
  // In `query` the later entries win: the defaults, then what the model asked for, then the range
  // as the calendar answered it, in local words.
  const facts = {
    type: 'calendar_availability_facts',
    timezone,
    query: { ...Object.fromEntries(defaults), ...request, ...local(range) },
    slotCount: availableSlots.length,
    availableSlots: availableSlots.map((slot) => ({ ...local(slot), durationMinutes: slot.durationMinutes })),
    hasMore,
    isEntireRangeFree,
    coverage: { source: 'local-calendar-cache', lookaheadDays: coverage.lookaheadDays },
  };
  return succeeded(facts, describeSlots(availability));
}

/**
 * The computed name lets the result be spread into the tool's properties. The model is told the
 * same bounds that `isOption` checks.
 */
function bounded(name: Option, description: string) {
  const { minimum, maximum, default: usual } = AVAILABILITY_OPTIONS[name];
  return { [name]: { ...described('integer', `${description} (default ${usual}).`), minimum, maximum } };
}
const timestamp = (description: string) => ({ ...described('string', description), format: 'date-time' });

/**
 * Counts as free of others' words because `factsOf` picks out times, durations and flags, and no
 * titles of events.
 */
export const calendarAvailabilityTool = (bridge: CalendarBridge): AgentTool => ({
  name: 'get_calendar_availability',
  bringsOthersWords: 'never',
  description:
    "Find when the user is free, within the next 31 days, in the local cache of the selected calendars. Pass start and end as RFC 3339 times with an offset that you derive for each date from the IANA time zone; today's offset does not hold across a daylight-saving change. Use the returned slot count and each slot's local date, weekday, times and duration exactly: never recalculate, add, omit, merge or invent slots. For a broad request over several days without daily hours, ask which hours to consider, then call once a day. Describe free time as no scheduled conflicts found in the local cache of the selected calendars, never as guaranteed availability, and never infer details of events from it.",
  parameters: parameters(
    {
      start: timestamp('Inclusive range start as an RFC3339 timestamp with Z or an explicit UTC offset.'),
      end: timestamp(
        'Exclusive range end as an RFC3339 timestamp with Z or an explicit UTC offset. The service limits end plus buffer to 31 local calendar days from the current time.',
      ),
      ...bounded('minimumSlotMinutes', 'Minimum duration of a returned free slot in minutes'),
      ...bounded('bufferMinutes', 'Minutes to reserve before and after each busy interval'),
      ...bounded('maxResults', 'Maximum number of available slots to return'),
    },
    'start',
    'end',
  ),
  // Handles its failures itself, without `answering`, which would show the user the thrown
  // message. The `catch` at the end also covers what `factsOf` throws, such as the RangeError of
  // `Intl` for an unknown time zone.
  async execute(input) {
    const request = validateAvailabilityToolRequest(input);
    if (!request) {
      return failed('invalidAvailability');
    }
    // The calendar's other errors are none of the model's business.
    return bridge
      .calendarGetAvailability(request)
      .then((answer) =>
        answer.success
          ? factsOf(answer.availability, request)
          : failedWith(
              (say) =>
                Object.values(USER_CORRECTABLE_ERRORS).find((text) => text === answer.error) ??
                say(NO_AVAILABILITY),
            ),
      )
      .catch(() => failed(NO_AVAILABILITY));
  },
});
