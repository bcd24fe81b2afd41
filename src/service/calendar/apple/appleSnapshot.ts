import type {
  CalendarAvailabilityStatus,
  CalendarEvent,
  CalendarResponseStatus,
} from '../../../shared/bridge/calendarRecords.ts';
import { extractMeetingUrl } from '../../../shared/calendar/meetingJoinUrl.ts';
import type { AppleCalendarRow } from '../../storage/calendars/appleCalendars.ts';
import { attendeeColumns, ownResponseAmong } from '../eventColumns.ts';

const AVAILABILITY_STATUSES: readonly CalendarAvailabilityStatus[] = [
  'free',
  'tentative',
  'busy',
  'unavailable',
];

interface AppleEvent {
  id: string;
  calendar_id: string;
  title?: string;
  start: string;
  end: string;
  is_all_day?: boolean;
  status?: string;
  availability?: string;
  url?: string;
  location?: string;
  notes_urls?: string[];
  organizer_email?: string;
  attendees?: Array<{
    email?: string;
    name?: string;
    status?: CalendarResponseStatus;
    self?: boolean;
    kind?: string;
  }>;
}

/** Everything that the system's calendars hold from now on. */
export interface AppleSnapshot {
  type: 'snapshot';
  calendars: AppleCalendarRow[];
  events: AppleEvent[];
}

/** One line of the listener program. */
export type AppleMessage = AppleSnapshot | { type: 'permission'; status: string };

export function toCalendarEvent(event: AppleEvent): CalendarEvent {
  const attendees = (event.attendees ?? []).map((attendee) => ({
    ...attendee,
    displayName: attendee.name,
    responseStatus: attendee.status,
  }));
  const ownLink = event.url && /^https:/i.test(event.url) ? event.url : null;
  return {
    id: event.id,
    calendar_id: event.calendar_id,
    provider: 'apple',
    summary: event.title || null,
    start_time: event.start,
    end_time: event.end,
    is_all_day: event.is_all_day ? 1 : 0,
    status: event.status || 'confirmed',
    availability_status: AVAILABILITY_STATUSES.find((known) => known === event.availability) ?? 'unknown',
    self_response_status: ownResponseAmong(attendees),
    hangout_link: extractMeetingUrl([event.url, event.location, ...(event.notes_urls ?? [])]) ?? ownLink,
    conference_data: null,
    organizer_email: event.organizer_email || null,
    ...attendeeColumns(attendees),
  };
}
