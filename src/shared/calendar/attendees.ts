import type { CalendarAttendee, CalendarEvent } from '../bridge/calendarRecords.ts';
import { isRecord, parseJson, textOrNull } from '../looseJson.ts';
import { type AttendeeKind, attendeeKind, normalizeEmail, type StoredAttendee } from './attendeeKinds.ts';

/** The attendees in an event's `attendees` or a note's `participants`. Anything unreadable holds none. */
export function parseAttendeeList(text: string | null | undefined): CalendarAttendee[] {
  const list = parseJson(text ?? '');
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).map((stored: StoredAttendee) => ({
    ...stored,
    email: textOrNull(stored.email),
    displayName: textOrNull(stored.displayName),
    responseStatus: stored.responseStatus ?? null,
    self: stored.self === true,
  }));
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
