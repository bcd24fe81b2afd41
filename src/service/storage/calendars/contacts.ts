import type { Contact } from '../../../shared/bridge/calendarRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import type { Store } from '../store.ts';

/** Names for the addresses of invitations. */
export class Contacts {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  searchContacts(query = ''): Contact[] {
    const search = this.#store.sql<Contact>(`
      SELECT * FROM contacts WHERE email LIKE @like OR display_name LIKE @like ORDER BY display_name, email LIMIT 20`);
    return search.all({ like: `%${query}%` });
  }

  /** An entry without a name keeps the one that is known. */
  upsertContacts(contacts: ReadonlyArray<{ email: string | null; displayName?: string | null }>): void {
    this.#store.operation('Error upserting contacts', () => {
      const upsert = this.#store.sql(`
        INSERT INTO contacts (email, display_name) VALUES (?, ?) ON CONFLICT (email) DO UPDATE
        SET display_name = COALESCE(excluded.display_name, display_name), updated_at = CURRENT_TIMESTAMP`);
      for (const { email, displayName } of contacts) {
        const address = normalizeEmail(email);
        if (address) upsert.run(address, displayName || null);
      }
    });
  }
}
