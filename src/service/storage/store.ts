import type { Database, Statement } from 'better-sqlite3';
import type { Logger } from '../../shared/logger.ts';

/** The one connection to the database, which every group of tables works on. */
export class Store {
  /** Null once the database was erased. */
  db: Database | null;
  readonly #logger: Logger;
  readonly #statements = new Map<string, Statement>();

  constructor(db: Database, logger: Logger) {
    this.db = db;
    this.#logger = logger;
  }

  /** A statement is prepared when it is first needed, and then kept. Its row type is the one of its table. */
  sql<Row = unknown>(text: string): Statement<unknown[], Row> {
    const { open } = this;
    let statement = this.#statements.get(text);
    if (!statement) {
      statement = open.prepare(text);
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
      return this.open.transaction(run)();
    } catch (error) {
      this.#logger.error(sentence, error);
      throw error;
    }
  }

  get open(): Database {
    if (!this.db) throw new Error('Database not initialized');
    return this.db;
  }

  close(): void {
    this.#statements.clear();
    const { db } = this;
    this.db = null;
    db?.close();
  }
}
