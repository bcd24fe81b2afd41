import { LISTED_NOTES } from '../notes/noteList.ts';
import type { Store } from '../store.ts';
import { FilePrints } from './filePrints.ts';
import type { FiledNote } from './ownFiles.ts';

/** What the files have not followed yet. */
interface PendingChanges {
  /** Names the last of them. */
  last: number;
  /** Those that were written, moved or deleted, as they were before. */
  notes: FiledNote[];
  /** Of folders that came, went or were renamed. */
  folderNames: string[];
}

const TABLE = 'note_file_changes';

/** They land together with the change, so a kill at any moment loses none. */
const TRIGGERS = {
  note_file_insert: `AFTER INSERT ON notes BEGIN
    INSERT INTO ${TABLE} (note_id) VALUES (NEW.id); END`,
  // Files are told by the time that they were written with.
  note_file_update: `AFTER UPDATE OF title, content, enhanced_content, note_type, folder_id, transcript, participants,
    created_at, updated_at, deleted_at ON notes BEGIN
    INSERT INTO ${TABLE} (note_id, created_at) VALUES (NEW.id, OLD.created_at); END`,
  note_file_delete: `AFTER DELETE ON notes BEGIN
    INSERT INTO ${TABLE} (note_id, created_at) VALUES (OLD.id, OLD.created_at); END`,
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
    change INTEGER PRIMARY KEY AUTOINCREMENT, note_id INTEGER, created_at TEXT, folder_name TEXT)`,
  ...Object.entries(TRIGGERS).map(([name, body]) => `CREATE TRIGGER IF NOT EXISTS ${name} ${body}`),
].join(';');

const UNWATCH = [
  ...Object.keys(TRIGGERS).map((name) => `DROP TRIGGER IF EXISTS ${name}`),
  `DROP TABLE IF EXISTS ${TABLE}`,
].join(';');

/** Which notes and folders changed since their files were written. Only kept while the user wants files. */
export class MirrorChanges {
  readonly prints: FilePrints;
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
    this.prints = new FilePrints(store);
  }

  watch(): void {
    this.#store.operation('Error watching notes', () => {
      this.#store.db?.exec(WATCH);
      // Files of an earlier version follow once, while it can still be told what another program wrote into them
      if (this.prints.prepare()) this.addAllNotes();
    });
  }

  unwatch(): void {
    this.#store.operation('Error leaving notes', () => this.#store.db?.exec(UNWATCH));
  }

  addNote(noteId: number): void {
    this.#store.sql(`INSERT INTO ${TABLE} (note_id) VALUES (?)`).run(noteId);
  }

  /** Newest first, as the user will look for those. */
  addAllNotes(): number {
    const add = this.#store.sql(
      `INSERT INTO ${TABLE} (note_id) SELECT id FROM ${LISTED_NOTES} WHERE deleted_at IS NULL ORDER BY id DESC`,
    );
    return add.run().changes;
  }

  after(change: number): PendingChanges {
    const last = this.#store.sql<number | null>(`SELECT MAX(change) FROM ${TABLE}`).pluck().get();
    const notes = this.#store.sql<{ id: number; created: string }>(`
      SELECT note_id AS id, json_group_array(DISTINCT created_at) FILTER (WHERE created_at IS NOT NULL) AS created
      FROM ${TABLE} WHERE change > ? AND note_id IS NOT NULL GROUP BY note_id ORDER BY MIN(change)`);
    const folderNames = this.#store.sql<string>(`
      SELECT folder_name FROM ${TABLE} WHERE change > ? AND folder_name IS NOT NULL
      GROUP BY folder_name ORDER BY MIN(change)`);
    return {
      last: last ?? change,
      notes: notes.all(change).map(({ id, created }) => ({ id, created: JSON.parse(created) as string[] })),
      folderNames: folderNames.pluck().all(change),
    };
  }

  /** A change that came meanwhile stays. */
  settleNotes(last: number, noteIds: readonly number[]): void {
    const settled = `DELETE FROM ${TABLE} WHERE change <= ? AND note_id IN (SELECT value FROM json_each(?))`;
    this.#store.operation('Error settling note files', () => {
      this.#store.sql(settled).run(last, JSON.stringify(noteIds));
      this.prints.save();
    });
  }

  settleFolders(last: number): void {
    this.#store.sql(`DELETE FROM ${TABLE} WHERE change <= ? AND folder_name IS NOT NULL`).run(last);
  }
}
