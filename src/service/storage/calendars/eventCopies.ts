import type { CalendarEvent } from '../../../shared/bridge/calendarRecords.ts';
import { getMeetingJoinUrl } from '../../../shared/calendar/meetingJoinUrl.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import type { Store } from '../store.ts';
import { upsertCalendarEvents } from './calendarEventWrites.ts';

/** Whether the user means to come decides which of his copies counts. */
const BEST_COPY = `
  SELECT event FROM calendar_event_copies WHERE id = ? ORDER BY event ->> 'status' = 'cancelled',
    CASE event ->> 'self_response_status' WHEN 'accepted' THEN 0 WHEN 'tentative' THEN 1 WHEN 'declined' THEN 3 ELSE 2 END,
    rowid LIMIT 1`;

function showBest(store: Store, ids: Iterable<string>): void {
  const best = store.sql<string>(BEST_COPY).pluck();
  upsertCalendarEvents(
    store,
    [...new Set(ids)].flatMap((id) => JSON.parse(best.get(id) ?? '[]')),
  );
}

/**
 * All guests of a meeting get it under one id, and a user may be invited with two accounts. Each of their calendars has
 * its own copy; the table of events shows the best.
 */
export function saveCopies(store: Store, events: readonly CalendarEvent[]): void {
  const save = store.sql(`
    INSERT OR REPLACE INTO calendar_event_copies (id, provider, calendar_id, event)
    VALUES (@id, @provider, @calendar_id, @event)`);
  for (const event of events) save.run({ ...event, event: JSON.stringify(event) });
  showBest(
    store,
    events.map(({ id }) => id),
  );
}

/** `where` speaks of provider, calendar_id and id. An event goes with its last copy. */
export function removeCopies(store: Store, where: string, values: Record<string, unknown>): void {
  store.sql(`DELETE FROM calendar_event_copies WHERE ${where}`).run(values);
  const outlasting = store.sql<string>(
    `SELECT id FROM calendar_events WHERE (${where}) AND id IN (SELECT id FROM calendar_event_copies)`,
  );
  showBest(store, outlasting.pluck().all(values));
  store.sql(`DELETE FROM calendar_events WHERE ${where}`).run(values);
}

const linksDiffer = (one: CalendarEvent, other: CalendarEvent): boolean => {
  const [link, otherLink] = [getMeetingJoinUrl(one), getMeetingJoinUrl(other)];
  return link !== null && otherLink !== null && link !== otherLink;
};

/** Two providers know a meeting under two ids: it is told by its time and title, and listed once. */
export function withoutTwins(events: readonly CalendarEvent[]): CalendarEvent[] {
  const alike = groupBy(
    events,
    ({ start_time, end_time, summary }) =>
      `${Date.parse(start_time)}|${Date.parse(end_time)}|${summary ?? ''}`,
  );
  const twins = new Set(
    [...alike.values()].flatMap((same) =>
      same.filter((event, position) =>
        same
          .slice(0, position)
          .some((first) => first.calendar_id !== event.calendar_id && !linksDiffer(first, event)),
      ),
    ),
  );
  return events.filter((event) => !twins.has(event));
}
