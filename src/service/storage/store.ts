import type { Database, Statement } from 'better-sqlite3';
import type { Logger } from '../../shared/logger.ts';
import { DatabaseFile } from './databaseFile.ts';
import { type DatabaseNeeds, databasePath, openDatabase } from './openDatabase.ts';

/** The one connection to the database, which every group of tables works on. */
export class Store {
  /** For areas with statements of their own. Null once the database was erased. */
  db: Database | null;
  readonly logger: Logger;
  readonly #file: DatabaseFile;
  readonly #statements = new Map<string, Statement>();

  constructor(needs: DatabaseNeeds) {
    this.logger = needs.logger;
    this.db = openDatabase(needs);
    this.#file = new DatabaseFile(databasePath(needs.userData));
  }

  /** A statement is prepared when it is first needed, and then kept. `Row` is the row type of its table. */
  sql<Row = unknown>(text: string): Statement<unknown[], Row> {
    const db = this.#open();
    let statement = this.#statements.get(text);
    if (!statement) {
      statement = db.prepare(text);
      this.#statements.set(text, statement);
    }
    return statement as Statement<unknown[], Row>;
  }

  /**
   * One operation: all that it writes lands, or nothing does, also inside another operation. A failure is logged
   * under the operation's own sentence and passed on.
   */
  operation<Result>(sentence: string, run: () => Result): Result {
    try {
      return this.#open().transaction(run)();
    } catch (error) {
      this.logger.error(sentence, error);
      throw error;
    }
  }

  /** An operation that is housekeeping: to sync, what it writes never outranks a person's edit on another device. */
  quietOperation<Result>(sentence: string, run: () => Result): Result {
    return this.operation(sentence, () => {
      const { lastInsertRowid } = this.sql('INSERT INTO sync_quiet DEFAULT VALUES').run();
      const result = run();
      this.sql('DELETE FROM sync_quiet WHERE id = ?').run(lastInsertRowid);
      return result;
    });
  }

  /** Every operation fails from then on. */
  close(): void {
    const { db } = this;
    this.db = null;
    this.#statements.clear();
    if (db) this.#file.close(db);
  }

  /** Whether the user has put another database in the place of this one. */
  isReplaced(): boolean {
    return this.db !== null && this.#file.isReplaced();
  }

  /** For a closed database. */
  deleteFiles(): void {
    this.#file.delete();
  }

  /** Erases the database, as far as that is possible. */
  cleanup(): void {
    try {
      this.close();
    } catch (error) {
      this.logger.error('Error closing database', error);
    }
    try {
      this.deleteFiles();
    } catch (error) {
      this.logger.error('Error deleting database file', error);
    }
  }

  #open(): Database {
    if (!this.db) throw new Error('Database not initialized');
    return this.db;
  }
}
