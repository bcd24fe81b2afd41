import type { Store } from '../../storage/store.ts';

/** The cloud hands out the team's keys, so each device holds on to the first ones that it saw. */
export class KeyPins {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  key(userId: string): string | null {
    return (
      this.#store.sql<string>('SELECT public_key FROM sync_key_pins WHERE user_id = ?').pluck().get(userId) ??
      null
    );
  }

  pinKey(userId: string, publicKey: string): void {
    this.#store
      .sql('INSERT OR REPLACE INTO sync_key_pins (user_id, public_key, first_seen) VALUES (?, ?, ?)')
      .run(userId, publicKey, Date.now());
  }

  dropKey(userId: string): void {
    this.#store.sql('DELETE FROM sync_key_pins WHERE user_id = ?').run(userId);
  }

  /** The fingerprints of a folder's key versions, the first one first. */
  chain(space: string): string[] {
    return this.#store
      .sql<string>('SELECT fingerprint FROM sync_chain_pins WHERE space = ? ORDER BY version')
      .pluck()
      .all(space);
  }

  /** A version that is pinned never changes. */
  pinChain(space: string, fingerprints: readonly string[]): void {
    this.#store
      .sql(
        'INSERT OR IGNORE INTO sync_chain_pins (space, version, fingerprint) SELECT ?, key + 1, value FROM json_each(?)',
      )
      .run(space, JSON.stringify(fingerprints));
  }
}
