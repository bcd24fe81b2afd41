/*
 * Makes calendar records whose times are relative to the moment of the call, so the sample
 * calendar has past and coming events whenever it runs. madeEvent builds one record, and
 * livedInEvents calls it for each sample with an offset in hours, negative for the past.
 */
import type { CalendarEvent } from '../../src/shared/bridge/calendarRecords.ts';
import { ANA, JONAS, MEI, type Person } from './livedInTexts.ts';

const QUARTER_MS = 900_000;
const USER = { name: 'Sam Harbour', email: 'sam@harbour.example' };

/** It begins on the last full quarter of an hour before that time. */
export function madeEvent(summary: string, inHours: number, people: Person[], hasLink = true): CalendarEvent {
  // Counts in quarters since the epoch: at 10:07 UTC, an offset of 2 hours gives 12:00.
  const start = Math.floor(Date.now() / QUARTER_MS + inHours * 4) * QUARTER_MS;
  const attendees = [...people, USER].map(({ name, email }, index) => ({
    email,
    displayName: name,
    responseStatus: index === 1 ? 'tentative' : 'accepted',
    self: email === USER.email,
  }));
  // The id includes the offset, which keeps the two 'Weekly planning' events apart.
  return {
    id: `${summary} ${inHours}`,
    calendar_id: 'work',
    provider: 'google',
    summary,
    start_time: new Date(start).toISOString(),
    end_time: new Date(start + 3 * QUARTER_MS).toISOString(),
    is_all_day: 0,
    status: 'confirmed',
    hangout_link: hasLink ? 'https://meet.google.com/abc-defg-hij' : null,
    conference_data: null,
    organizer_email: people[0]?.email ?? null,
    attendees_count: attendees.length,
    attendees: JSON.stringify(attendees),
    availability_status: 'busy',
    self_response_status: 'accepted',
  };
}

/** None of them is about to begin, so none reminds. */
export const livedInEvents = (): CalendarEvent[] => [
  madeEvent('Call with the bank', -5, [ANA]),
  madeEvent('Weekly planning', -3, [ANA, JONAS]),
  madeEvent('Northlight: the offer', 2, [MEI]),
  madeEvent('Walk through the new hall with the electrician', 19, [ANA, JONAS, MEI], false),
  madeEvent('Insurance', 23, [ANA]),
  madeEvent('Weekly planning', 95, [ANA, JONAS]),
];
