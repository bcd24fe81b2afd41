import type {
  CalendarAttendee,
  CalendarEvent,
  CalendarResponseStatus,
} from '../../shared/bridge/calendarRecords.ts';
import { storedKind } from '../../shared/calendar/attendeeKinds.ts';

const RESPONSE_STATUSES: readonly CalendarResponseStatus[] = [
  'accepted',
  'declined',
  'tentative',
  'needsAction',
];

/** As a provider tells of one: anything may be missing. */
interface ToldAttendee {
  email?: string | null | undefined;
  displayName?: string | null | undefined;
  responseStatus?: CalendarResponseStatus | null | undefined;
  self?: boolean | undefined;
  kind?: unknown;
}

const toStored = ({ email, displayName, responseStatus, self, kind }: ToldAttendee): CalendarAttendee => ({
  email: email || null,
  displayName: displayName || null,
  responseStatus: responseStatus || null,
  self: self === true,
  ...storedKind(kind),
});

export const attendeeColumns = (
  attendees: readonly ToldAttendee[],
): Pick<CalendarEvent, 'attendees' | 'attendees_count'> => ({
  attendees_count: attendees.length,
  attendees: attendees.length > 0 ? JSON.stringify(attendees.map(toStored)) : null,
});

export function ownResponseAmong(attendees: readonly ToldAttendee[]): CalendarEvent['self_response_status'] {
  const answer = attendees.find(({ self }) => self === true)?.responseStatus;
  return RESPONSE_STATUSES.find((known) => known === answer) ?? 'unknown';
}
