import type { CalendarEvent } from '../../../shared/bridge/calendarRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Store } from '../store.ts';

export interface GoogleTokenRow {
  id: number;
  google_email: string;
  /** Both tokens are sealed. */
  access_token: string;
  refresh_token: string;
  /** Epoch milliseconds. */
  expires_at: number;
  scope: string;
}

export interface AppleCalendarRow {
  id: string;
  title: string;
  color: string | null;
  source_name: string | null;
}

const SELF_EMAILS_KEPT_MS = 60_000;

const ownEntriesOf = (table: string, list: string, condition = 'true') => `
  SELECT json_extract(a.value, '$.email') FROM ${table}, json_each(iif(json_valid(${list}), ${list}, '[]')) a
  WHERE ${condition} AND iif(a.type = 'object', json_extract(a.value, '$.self'), 0) = 1`;

const SELF_EMAIL_SOURCES = [
  'SELECT google_email FROM google_calendar_tokens ORDER BY created_at',
  'SELECT microsoft_email FROM microsoft_calendar_tokens ORDER BY created_at',
  ownEntriesOf('notes', 'participants', 'deleted_at IS NULL'),
  ownEntriesOf('calendar_events', 'attendees'),
];

export class Calendars {
  readonly #store: Store;
  #selfEmails: { at: number; emails: Set<string> } | null = null;

  constructor(store: Store) {
    this.#store = store;
  }

  getAllGoogleTokens(): GoogleTokenRow[] {
    return this.#store.sql<GoogleTokenRow>('SELECT * FROM google_calendar_tokens').all();
  }

  getAppleCalendars(): AppleCalendarRow[] {
    return this.#store.sql<AppleCalendarRow>('SELECT * FROM apple_calendars').all();
  }

  /** Of any provider and status. Null where it cannot be read. */
  getCalendarEventById(eventId: string): CalendarEvent | null {
    try {
      return (
        this.#store.sql<CalendarEvent>('SELECT * FROM calendar_events WHERE id = ?').get(eventId) ?? null
      );
    } catch (error) {
      this.#store.logger.error('Error getting calendar event by id', error);
      return null;
    }
  }

  /** The connected accounts, and every address that an invitation marked as the user's. Never fails. */
  getSelfEmails(now = Date.now()): Set<string> {
    if (!this.#selfEmails || now - this.#selfEmails.at >= SELF_EMAILS_KEPT_MS) {
      this.#selfEmails = { at: now, emails: this.#readSelfEmails() };
    }
    return new Set(this.#selfEmails.emails);
  }

  #readSelfEmails(): Set<string> {
    const emails = new Set<string>();
    try {
      for (const source of SELF_EMAIL_SOURCES) {
        const addresses = this.#store.sql(source).pluck().all().map(normalizeEmail);
        for (const address of addresses) if (address?.includes('@')) emails.add(address);
      }
    } catch (error) {
      this.#store.logger.warn('Reading self emails failed', { error: messageOf(error) }, 'database');
    }
    return emails;
  }
}
