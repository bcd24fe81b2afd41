import type { CalendarEvent } from '../../../shared/bridge/calendarRecords.ts';
import type { Store } from '../store.ts';
import { NO_NOTE_LINKS, upsertCalendarEvents } from './calendarEventWrites.ts';

export interface AppleCalendarRow {
  id: string;
  title: string;
  color: string | null;
  source_name: string | null;
}

/** The calendars of a Mac, which always arrive whole. */
export class AppleCalendars {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getAppleCalendars(): AppleCalendarRow[] {
    return this.#store.sql<AppleCalendarRow>('SELECT * FROM apple_calendars').all();
  }

  saveSnapshot(calendars: readonly AppleCalendarRow[], events: readonly CalendarEvent[]): void {
    const store = this.#store;
    store.operation('Error saving Apple calendars', () => {
      const ids = JSON.stringify(calendars.map(({ id }) => id));
      store.sql('DELETE FROM apple_calendars WHERE id NOT IN (SELECT value FROM json_each(?))').run(ids);
      const upsert = store.sql(`
        INSERT INTO apple_calendars (id, title, color, source_name) VALUES (?, ?, ?, ?) ON CONFLICT (id) DO UPDATE
        SET title = excluded.title, color = excluded.color, source_name = excluded.source_name`);
      for (const { id, title, color, source_name } of calendars)
        upsert.run(id, title, color || null, source_name || null);
      store.sql(`DELETE FROM calendar_events WHERE provider = 'apple' AND ${NO_NOTE_LINKS}`).run();
      upsertCalendarEvents(store, events);
    });
  }

  clearAppleCalendarData(): void {
    this.#store.operation('Error clearing Apple calendar data', () => {
      this.#store.sql("DELETE FROM calendar_events WHERE provider = 'apple'").run();
      this.#store.sql('DELETE FROM apple_calendars').run();
    });
  }
}
