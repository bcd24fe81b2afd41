import { expect, test } from 'vitest';
import type { CalendarAvailabilityRequest, CalendarEvent } from '../bridge/calendarRecords.ts';
import { computeCalendarAvailability, validateCalendarAvailabilityRequest } from './availability.ts';
import { parseEventTime } from './eventTime.ts';
import { extractMeetingUrl, getMeetingJoinUrl } from './meetingJoinUrl.ts';

const at = (time: string) => `2031-03-05T${time}:00Z`;
const NOW = Date.parse(at('08:00'));
const DAY = { start: at('09:00'), end: at('13:00') };
const event = (start: string, end: string, more: Partial<CalendarEvent> = {}) =>
  ({
    start_time: at(start),
    end_time: at(end),
    is_all_day: 0,
    status: 'confirmed',
    ...more,
  }) as CalendarEvent;

test.each<[string, CalendarEvent[], Partial<CalendarAvailabilityRequest>, string]>([
  [
    'meetings that touch or overlap',
    [event('11:00', '12:00'), event('10:00', '11:00'), event('10:15', '10:30')],
    {},
    '09:00-10:00 12:00-13:00',
  ],
  ['a buffer', [event('10:00', '11:00')], { bufferMinutes: 15 }, '09:00-09:45 11:15-13:00'],
  ['a gap of the least length, and a shorter one', [event('09:30', '12:31')], {}, '09:00-09:30'],
  ['meetings beyond the edges', [event('08:00', '09:30'), event('12:00', '15:00')], {}, '09:30-12:00'],
  ['more gaps than wanted', [event('10:00', '11:00')], { maxResults: 1 }, '09:00-10:00 more'],
  [
    'meetings that block nothing',
    [
      event('10:00', '11:00', { status: 'Canceled' }),
      event('10:00', '11:00', { availability_status: 'free' }),
      event('10:00', '11:00', { attendees: '[{"self":true,"responseStatus":"declined"}]' }),
      event('11:00', '10:00'),
    ],
    {},
    '09:00-13:00 free',
  ],
])('free time with %s', (_name, events, options, expected) => {
  const free = computeCalendarAvailability(
    events,
    validateCalendarAvailabilityRequest({ ...DAY, ...options }, NOW),
  );
  const slots = free.availableSlots.map(({ start, end }) => `${start.slice(11, 16)}-${end.slice(11, 16)}`);
  expect([...slots, free.hasMore && 'more', free.isEntireRangeFree && 'free'].filter(Boolean).join(' ')).toBe(
    expected,
  );
});

test.each([
  [{ title: true }, 'Unknown calendar availability option: title'],
  [{ start: '2031-02-30T09:00:00Z' }, 'start must be an RFC3339'],
  [{ bufferMinutes: 121 }, 'bufferMinutes must be an integer between 0 and 120'],
  [{ start: at('07:54') }, 'more than 5 minutes in the past'],
  [{ start: at('07:56'), end: at('07:58') }, 'end must be after the current time'],
  [{ end: '2031-04-06T09:00:00Z' }, 'beyond 31 local calendar days'],
])('a question with %o is refused', (change, message) => {
  expect(() => validateCalendarAvailabilityRequest({ ...DAY, ...change }, NOW)).toThrow(message);
});

test('whole days are local days', () => {
  expect([parseEventTime('2032-02-29', true), parseEventTime('2031-02-29', true)]).toEqual([
    new Date(2032, 1, 29).getTime(),
    null,
  ]);
});

test.each([
  ['Join (https://acme.zoom.us/J/42).', 'https://acme.zoom.us/J/42'],
  ['https://zoom.us/webinar/1 or https://teams.live.com/meet/9?p=1!', 'https://teams.live.com/meet/9?p=1'],
  ['https://notwebex.com/room https://meet.google.com/', null],
])('the meeting link in "%s"', (text, link) => {
  expect(extractMeetingUrl([null, 7, text])).toBe(link);
});

test('an invitation cannot have a file opened', () => {
  const conference_data = JSON.stringify({
    entryPoints: [{ entryPointType: 'video', uri: ' https://call.example/1 ' }],
  });
  expect(getMeetingJoinUrl({ hangout_link: 'file:///etc/passwd', conference_data })).toBe(
    'https://call.example/1',
  );
});
