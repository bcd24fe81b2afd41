import { createHash } from 'node:crypto';
import type { Store } from '../store.ts';

const TABLE = 'note_file_prints';

/** Editors save with a mark and line ends of their own. */
export const plainText = (text: string): string => text.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n');

const printOf = (text: string) => createHash('sha256').update(plainText(text)).digest('base64');

/**
 * What was written last into each file, as a print. A file that holds anything else was changed by another program. The
 * print before stays too, as a kill may come between it and the file.
 */
export class FilePrints {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** Answers whether there were none yet, as before a first file, or with files of an earlier version. */
  prepare(): boolean {
    const exists = this.#store.sql('SELECT 1 FROM sqlite_master WHERE name = ?').get(TABLE);
    if (!exists)
      this.#store.db?.exec(`CREATE TABLE ${TABLE} (file TEXT PRIMARY KEY, last TEXT NOT NULL, before TEXT)`);
    return !exists;
  }

  /** Before the file is written. */
  note(file: string, text: string): void {
    this.#store
      .sql(`
        INSERT INTO ${TABLE} (file, last) VALUES (@file, @print)
        ON CONFLICT DO UPDATE SET before = last, last = @print WHERE last <> @print`)
      .run({ file, print: printOf(text) });
  }

  /** Null where nothing is known of the file. */
  isAsWritten(file: string, text: string): boolean | null {
    const prints = this.#store
      .sql<{ last: string; before: string | null }>(`SELECT last, before FROM ${TABLE} WHERE file = ?`)
      .get(file);
    return prints ? [prints.last, prints.before].includes(printOf(text)) : null;
  }

  forget(file: string): void {
    this.#store.sql(`DELETE FROM ${TABLE} WHERE file = ?`).run(file);
  }
}
