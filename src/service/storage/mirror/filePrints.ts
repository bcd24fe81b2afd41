import { createHash } from 'node:crypto';
import type { Store } from '../store.ts';

const TABLE = 'note_file_prints';

/** Editors save with a mark and line ends of their own. */
export const plainText = (text: string): string => text.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n');

const printOf = (text: string) => createHash('sha256').update(plainText(text)).digest('base64');

interface Prints {
  last: string;
  before: string | null;
}

/**
 * What was written last into each file, as a print. A file that holds anything else was changed by another program. The
 * print before stays too, as a write may fail.
 */
export class FilePrints {
  readonly #store: Store;
  /** Null for a file that is gone. They are stored together, as each store waits for the disk. */
  readonly #unsaved = new Map<string, string | null>();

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
    this.#unsaved.set(file, printOf(text));
  }

  forget(file: string): void {
    this.#unsaved.set(file, null);
  }

  /** Null where nothing is known of the file. */
  isAsWritten(file: string, text: string): boolean | null {
    const unsaved = this.#unsaved.get(file);
    const print = printOf(text);
    if (unsaved === null) return null;
    const stored = this.#store.sql<Prints>(`SELECT last, before FROM ${TABLE} WHERE file = ?`).get(file);
    const known = [unsaved, stored?.last, stored?.before].filter(Boolean);
    return known.length > 0 ? known.includes(print) : null;
  }

  /** Part of the caller's operation. */
  save(): void {
    const put = this.#store.sql(`
      INSERT INTO ${TABLE} (file, last) VALUES (@file, @print)
      ON CONFLICT DO UPDATE SET before = last, last = @print WHERE last <> @print`);
    const drop = this.#store.sql(`DELETE FROM ${TABLE} WHERE file = ?`);
    for (const [file, print] of this.#unsaved) {
      if (print === null) drop.run(file);
      else put.run({ file, print });
    }
    this.#unsaved.clear();
  }
}
