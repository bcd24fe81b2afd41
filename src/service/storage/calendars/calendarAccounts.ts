import type { CalendarEvent, GoogleCalendar } from '../../../shared/bridge/calendarRecords.ts';
import type { Store } from '../store.ts';
import { NO_NOTE_LINKS } from './calendarEventWrites.ts';
import { removeCopies, saveCopies } from './eventCopies.ts';

/** Also the first word of its tables. */
export type AccountProvider = 'google' | 'microsoft';

export interface TokenRow {
  email: string;
  /** Both tokens are sealed, and empty where nothing could seal them. */
  access_token: string;
  refresh_token: string;
  /** Epoch milliseconds. */
  expires_at: number;
  scope: string;
}

export type CalendarRow = GoogleCalendar;

export interface ListedCalendar
  extends Pick<GoogleCalendar, 'id' | 'summary' | 'description' | 'background_color'> {
  is_primary: boolean;
}

/** What one sync has found out about one calendar. */
export interface CalendarChanges {
  events: CalendarEvent[];
  removedIds: string[];
  /** After a full sync: every event that the calendar has. */
  presentIds: string[] | null;
  /** Where the next sync goes on. */
  marker: { token: string; expiresAt: number } | null;
}

const IN_LIST = 'IN (SELECT value FROM json_each(@ids))';

/** One provider's accounts and their calendars. */
export class CalendarAccounts {
  readonly #store: Store;
  readonly #provider: AccountProvider;
  readonly #tokens: string;
  readonly #email: string;
  readonly #calendars: string;

  constructor(store: Store, provider: AccountProvider) {
    this.#store = store;
    this.#provider = provider;
    this.#tokens = `${provider}_calendar_tokens`;
    this.#email = `${provider}_email`;
    this.#calendars = `${provider}_calendars`;
  }

  /** The oldest connection first. */
  getAllTokens(): TokenRow[] {
    const columns = `${this.#email} AS email, access_token, refresh_token, expires_at, scope`;
    return this.#store.sql<TokenRow>(`SELECT ${columns} FROM ${this.#tokens} ORDER BY created_at, id`).all();
  }

  saveTokens(row: TokenRow): void {
    if (this.renewTokens(row)) return;
    const insert = this.#store.sql(`
      INSERT INTO ${this.#tokens} (${this.#email}, access_token, refresh_token, expires_at, scope)
      VALUES (@email, @access_token, @refresh_token, @expires_at, @scope)`);
    insert.run(row);
  }

  /** False for an account that was disconnected meanwhile, which stays so. */
  renewTokens(row: TokenRow): boolean {
    const update = this.#store.sql(`
      UPDATE ${this.#tokens} SET access_token = @access_token, refresh_token = @refresh_token,
        expires_at = @expires_at, scope = @scope, updated_at = CURRENT_TIMESTAMP WHERE ${this.#email} = @email`);
    return update.run(row).changes > 0;
  }

  /** With its calendars and their events; without an address, every account. */
  removeAccount(email: string | null, { keepsLinkedEvents = false } = {}): void {
    this.#store.operation('Error removing a calendar account', () => {
      const run = (sql: string) => this.#store.sql(sql).run({ email });
      const ofAccount = `provider = '${this.#provider}' AND ${keepsLinkedEvents ? NO_NOTE_LINKS : 'TRUE'}
        AND (@email IS NULL OR calendar_id IN (SELECT id FROM ${this.#calendars} WHERE account_email = @email))`;
      removeCopies(this.#store, ofAccount, { email });
      run(`DELETE FROM ${this.#calendars} WHERE @email IS NULL OR account_email = @email`);
      run(`DELETE FROM ${this.#tokens} WHERE @email IS NULL OR ${this.#email} = @email`);
    });
  }

  getCalendars(): CalendarRow[] {
    return this.#store.sql<CalendarRow>(`SELECT * FROM ${this.#calendars}`).all();
  }

  /** A calendar that two accounts see is one row. It stays with the one whose primary calendar it is. */
  saveCalendars(calendars: readonly ListedCalendar[], email: string): void {
    const described = this.#provider === 'google' ? ['description'] : [];
    const columns = ['summary', ...described, 'background_color', 'is_primary', 'account_email'];
    this.#store.operation('Error saving calendars', () => {
      const upsert = this.#store.sql(`
        INSERT INTO ${this.#calendars} (id, ${columns}) VALUES (@id, ${columns.map((column) => `@${column}`)})
        ON CONFLICT (id) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`)}
        WHERE NOT is_primary OR account_email IS NULL OR account_email = excluded.account_email
          OR account_email NOT IN (SELECT ${this.#email} FROM ${this.#tokens})`);
      for (const calendar of calendars) {
        upsert.run({
          description: null,
          ...calendar,
          is_primary: Number(calendar.is_primary),
          account_email: email,
        });
      }
    });
  }

  /** The events of the other calendars go, and so does the marker that would keep them from coming back. */
  applyPrimaryOnlyToSelection(primaryOnly: boolean): void {
    this.#store.operation('Error applying primary-only selection', () => {
      this.#store
        .sql(`UPDATE ${this.#calendars} SET is_selected = is_primary OR ?`)
        .run(Number(!primaryOnly));
      const selected = `SELECT id FROM ${this.#calendars} WHERE is_selected`;
      const unselected = `provider = @provider AND calendar_id NOT IN (${selected})`;
      removeCopies(this.#store, unselected, { provider: this.#provider });
      this.#forgetMarkers('NOT is_selected');
    });
  }

  updateCalendarSelection(calendarId: string, isSelected: boolean): void {
    this.#store
      .sql(`UPDATE ${this.#calendars} SET is_selected = ? WHERE id = ?`)
      .run(Number(isSelected), calendarId);
  }

  /** Writes nothing for a calendar that was removed or deselected while its changes were fetched. */
  saveChanges(calendarId: string, { events, removedIds, presentIds, marker }: CalendarChanges): void {
    const store = this.#store;
    store.operation('Error saving calendar events', () => {
      if (!store.sql(`SELECT 1 FROM ${this.#calendars} WHERE id = ? AND is_selected`).get(calendarId)) return;
      if (presentIds) {
        const stale = `provider = @provider AND calendar_id = @calendarId AND id NOT ${IN_LIST} AND ${NO_NOTE_LINKS}`;
        removeCopies(store, stale, {
          provider: this.#provider,
          calendarId,
          ids: JSON.stringify(presentIds),
        });
      }
      saveCopies(store, events);
      // An event that was moved keeps its id, and may be in its new calendar already
      removeCopies(store, `calendar_id = @calendarId AND id ${IN_LIST}`, {
        calendarId,
        ids: JSON.stringify(removedIds),
      });
      if (!marker) return;
      const mark = store.sql(
        `UPDATE ${this.#calendars} SET sync_token = ?, sync_token_expires_at = ? WHERE id = ?`,
      );
      mark.run(marker.token, marker.expiresAt, calendarId);
    });
  }

  #forgetMarkers(where: string): void {
    this.#store
      .sql(`UPDATE ${this.#calendars} SET sync_token = NULL, sync_token_expires_at = NULL WHERE ${where}`)
      .run();
  }
}
