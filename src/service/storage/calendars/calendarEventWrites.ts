import type { CalendarEvent } from '../../../shared/bridge/calendarRecords.ts';
import { parseAttendees } from '../../../shared/calendar/attendees.ts';
import type { Store } from '../store.ts';
import { Contacts } from './contacts.ts';

/** SQL for the events that may go. A note in Recently deleted gets its event back with itself. */
export const NO_NOTE_LINKS =
  'id NOT IN (SELECT calendar_event_id FROM notes WHERE calendar_event_id IS NOT NULL)';

const COLUMNS = [
  'id',
  'calendar_id',
  'provider',
  'summary',
  'start_time',
  'end_time',
  'is_all_day',
  'status',
  'availability_status',
  'self_response_status',
  'hangout_link',
  'conference_data',
  'organizer_email',
  'attendees_count',
  'attendees',
] satisfies Array<keyof CalendarEvent>;

/** Writes whole rows, and takes their attendees among the contacts. */
export function upsertCalendarEvents(store: Store, events: readonly CalendarEvent[]): void {
  store.operation('Error upserting calendar events', () => {
    const values = COLUMNS.map((column) => `@${column}`);
    const upsert = store.sql(`INSERT OR REPLACE INTO calendar_events (${COLUMNS}) VALUES (${values})`);
    for (const event of events) upsert.run(event);
    new Contacts(store).upsertContacts(events.flatMap(parseAttendees));
  });
}
