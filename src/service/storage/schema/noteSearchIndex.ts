import type { Database } from 'better-sqlite3';

/**
 * The indexes hold no texts, only which words each has. Triggers note what changed, and `WordIndex` reads that before the
 * next search: so every writer is heard, and nobody who types waits for it.
 */
const indexOf = (table: string, texts: string): string => `
  CREATE VIRTUAL TABLE IF NOT EXISTS ${table}_fts USING fts5(
    ${texts}, content = '', contentless_delete = 1, tokenize = 'ascii', prefix = '1 2');
  CREATE VIRTUAL TABLE IF NOT EXISTS ${table}_words USING fts5vocab(${table}_fts, row);
  CREATE TRIGGER IF NOT EXISTS ${table}_fts_insert AFTER INSERT ON ${table}
    BEGIN INSERT OR IGNORE INTO unindexed_texts (of_table, id) VALUES ('${table}', NEW.id); END;
  CREATE TRIGGER IF NOT EXISTS ${table}_fts_update AFTER UPDATE OF id, ${texts} ON ${table}
    BEGIN INSERT OR IGNORE INTO unindexed_texts (of_table, id) VALUES ('${table}', NEW.id); END;
  CREATE TRIGGER IF NOT EXISTS ${table}_fts_delete AFTER DELETE ON ${table}
    BEGIN INSERT OR IGNORE INTO unindexed_texts (of_table, id) VALUES ('${table}', OLD.id); END`;

const NOTE_TEXTS = 'title, content, enhanced_content, transcript';

/** Earlier versions kept an index of the notes' texts as they are written, without their transcripts. */
const EARLIER_INDEX = `
  SELECT 1 FROM sqlite_schema WHERE name = 'notes_fts' AND sql NOT LIKE '%contentless_delete%'`;
const DROP_EARLIER = `
  DROP TRIGGER IF EXISTS notes_fts_insert;
  DROP TRIGGER IF EXISTS notes_fts_update;
  DROP TRIGGER IF EXISTS notes_fts_delete;
  DROP TABLE notes_fts`;

/** Comes before any other write to `notes`: the triggers of an earlier index would want its old form. */
export function indexTexts(db: Database): void {
  if (db.prepare(EARLIER_INDEX).get()) db.exec(DROP_EARLIER);
  const isNew = !db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'notes_fts'").get();
  db.exec(`
    CREATE TABLE IF NOT EXISTS unindexed_texts (of_table TEXT, id INTEGER, PRIMARY KEY (of_table, id)) WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS indexed_words (word TEXT PRIMARY KEY) WITHOUT ROWID;
    ${indexOf('notes', NOTE_TEXTS)};
    CREATE TRIGGER IF NOT EXISTS notes_fts_people AFTER UPDATE OF participants ON notes
      BEGIN INSERT OR IGNORE INTO unindexed_texts (of_table, id) VALUES ('notes', NEW.id); END;
    ${indexOf('transcriptions', 'text')}`);
  if (!isNew) return;
  db.exec(`
    INSERT INTO notes_fts (notes_fts, rank) VALUES ('rank', 'bm25(10, 4, 4, 1)');
    INSERT OR IGNORE INTO unindexed_texts (of_table, id) SELECT 'notes', id FROM notes;
    INSERT OR IGNORE INTO unindexed_texts (of_table, id) SELECT 'transcriptions', id FROM transcriptions`);
}
