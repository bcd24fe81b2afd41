import { attempt } from '../attempt.ts';
import type { CalendarAttendee, CalendarEvent } from '../bridge/calendarRecords.ts';
import { type AttendeeKind, attendeeKind, normalizeEmail, type StoredAttendee } from './attendeeKinds.ts';

/** The attendees in an event's `attendees` or a note's `participants`. Anything unreadable holds none. */
export function parseAttendeeList(text: string | null | undefined): CalendarAttendee[] {
  const list = attempt<unknown>(() => JSON.parse(text || '[]'), null);
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'object' && entry !== null) : [];
}

export const parseAttendees = (event: Pick<CalendarEvent, 'attendees'>): CalendarAttendee[] =>
  parseAttendeeList(event.attendees);

/** The user is on every event that they can see, so one attendee is nobody else. */
export function hasOtherAttendees(event: Pick<CalendarEvent, 'attendees' | 'attendees_count'>): boolean {
  const attendees = parseAttendees(event);
  return attendees.length > 0 ? attendees.some(({ self }) => self !== true) : event.attendees_count > 1;
}

export const addressesOfKind = (attendees: readonly StoredAttendee[], kind: AttendeeKind): Set<string> =>
  new Set(
    attendees
      .filter((attendee) => attendeeKind(attendee) === kind)
      .flatMap(({ email }) => normalizeEmail(email) ?? []),
  );
