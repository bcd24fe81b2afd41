import { rmSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import type { Logger } from '../../shared/logger.ts';
import { Dictionary } from './dictionary/dictionary.ts';
import { Snippets } from './dictionary/snippets.ts';
import { DictationHistory } from './history/dictationHistory.ts';
import { databasePath, openStore, type StoreNeeds } from './openStore.ts';
import type { Store } from './store.ts';

/**
 * The only handle on the local database. Each group of tables is a class of its own; they share one connection, so an
 * operation of one group can be part of another's.
 */
export class DatabaseManager {
  readonly history: DictationHistory;
  readonly dictionary: Dictionary;
  readonly snippets: Snippets;

  readonly #store: Store;
  readonly #path: string;
  readonly #logger: Logger;

  constructor(needs: StoreNeeds) {
    this.#path = databasePath(needs.userData);
    this.#logger = needs.logger;
    const store = openStore(needs);
    this.#store = store;
    this.history = new DictationHistory(store);
    this.dictionary = new Dictionary(store);
    this.snippets = new Snippets(store);
  }

  /** For areas with statements of their own. */
  get db(): Database | null {
    return this.#store.db;
  }

  /** Erases the database. Every operation fails from then on. */
  cleanup(): void {
    try {
      this.#store.close();
    } catch (error) {
      this.#logger.error('Error closing database', error);
    }
    try {
      for (const ending of ['', '-wal', '-shm']) rmSync(this.#path + ending, { force: true });
    } catch (error) {
      this.#logger.error('Error deleting database file', error);
    }
  }
}
