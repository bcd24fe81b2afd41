import { LISTED_NOTES } from '../notes/noteList.ts';
import type { Store } from '../store.ts';

/** What the files have not followed yet. */
export interface PendingChanges {
  /** Names the last of them. */
  last: number;
  /** Of notes that were written, moved or deleted. */
  noteIds: number[];
  /** Of folders that came, went or were renamed. */
  folderNames: string[];
}

const TABLE = 'note_file_changes';

/** They land together with the change, so a kill at any moment loses none. */
const TRIGGERS = {
  note_file_insert: `AFTER INSERT ON notes BEGIN
    INSERT INTO ${TABLE} (note_id) VALUES (NEW.id); END`,
  note_file_update: `AFTER UPDATE OF title, content, enhanced_content, note_type, folder_id, transcript, participants,
    created_at, updated_at, deleted_at ON notes BEGIN
    INSERT INTO ${TABLE} (note_id) VALUES (NEW.id); END`,
  note_file_delete: `AFTER DELETE ON notes BEGIN
    INSERT INTO ${TABLE} (note_id) VALUES (OLD.id); END`,
  folder_file_insert: `AFTER INSERT ON folders BEGIN
    INSERT INTO ${TABLE} (folder_name) VALUES (NEW.name); END`,
  // A folder's notes move with its name.
  folder_file_update: `AFTER UPDATE OF name, deleted_at ON folders BEGIN
    INSERT INTO ${TABLE} (folder_name) VALUES (OLD.name), (NEW.name);
    INSERT INTO ${TABLE} (note_id) SELECT id FROM notes WHERE folder_id = NEW.id AND NEW.name <> OLD.name; END`,
  folder_file_delete: `AFTER DELETE ON folders BEGIN
    INSERT INTO ${TABLE} (folder_name) VALUES (OLD.name); END`,
};

const WATCH = [
  `CREATE TABLE IF NOT EXISTS ${TABLE} (
    change INTEGER PRIMARY KEY AUTOINCREMENT, note_id INTEGER, folder_name TEXT)`,
  ...Object.entries(TRIGGERS).map(([name, body]) => `CREATE TRIGGER IF NOT EXISTS ${name} ${body}`),
].join(';');

const UNWATCH = [
  ...Object.keys(TRIGGERS).map((name) => `DROP TRIGGER IF EXISTS ${name}`),
  `DROP TABLE IF EXISTS ${TABLE}`,
].join(';');

/** Which notes and folders changed since their files were written. Only kept while the user wants files. */
export class MirrorChanges {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  watch(): void {
    this.#store.operation('Error watching notes', () => this.#store.db?.exec(WATCH));
  }

  unwatch(): void {
    this.#store.operation('Error leaving notes', () => this.#store.db?.exec(UNWATCH));
  }

  /** Newest first, as the user will look for those. */
  addAllNotes(): number {
    const add = this.#store.sql(
      `INSERT INTO ${TABLE} (note_id) SELECT id FROM ${LISTED_NOTES} WHERE deleted_at IS NULL ORDER BY id DESC`,
    );
    return add.run().changes;
  }

  after(change: number): PendingChanges {
    const values = (column: string) =>
      this.#store
        .sql(
          `SELECT ${column} FROM ${TABLE} WHERE change > ? AND ${column} IS NOT NULL GROUP BY 1 ORDER BY MIN(change)`,
        )
        .pluck()
        .all(change);
    const last = this.#store.sql<number | null>(`SELECT MAX(change) FROM ${TABLE}`).pluck().get();
    return {
      last: last ?? change,
      noteIds: values('note_id') as number[],
      folderNames: values('folder_name') as string[],
    };
  }

  /** A change that came meanwhile stays. */
  settleNotes(last: number, noteIds: readonly number[]): void {
    this.#store
      .sql(`DELETE FROM ${TABLE} WHERE change <= ? AND note_id IN (SELECT value FROM json_each(?))`)
      .run(last, JSON.stringify(noteIds));
  }

  settleFolders(last: number): void {
    this.#store.sql(`DELETE FROM ${TABLE} WHERE change <= ? AND folder_name IS NOT NULL`).run(last);
  }
}
