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

export class Calendars {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getAllGoogleTokens(): GoogleTokenRow[] {
    return this.#store.sql<GoogleTokenRow>('SELECT * FROM google_calendar_tokens').all();
  }

  getAppleCalendars(): AppleCalendarRow[] {
    return this.#store.sql<AppleCalendarRow>('SELECT * FROM apple_calendars').all();
  }
}
