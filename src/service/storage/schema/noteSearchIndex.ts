import type { Database } from 'better-sqlite3';

/** The index holds no texts of its own: it reads those of `notes`, and triggers keep the two in step. */
const CREATE = `
  CREATE VIRTUAL TABLE IF NOT EXISTS notes_fts USING fts5(
    title, content, enhanced_content, content = 'notes', content_rowid = 'id', prefix = '1 2');
  CREATE TRIGGER IF NOT EXISTS notes_fts_insert AFTER INSERT ON notes BEGIN
    INSERT INTO notes_fts (rowid, title, content, enhanced_content)
      VALUES (NEW.id, NEW.title, NEW.content, NEW.enhanced_content);
  END;
  CREATE TRIGGER IF NOT EXISTS notes_fts_update AFTER UPDATE OF id, title, content, enhanced_content ON notes BEGIN
    INSERT INTO notes_fts (notes_fts, rowid, title, content, enhanced_content)
      VALUES ('delete', OLD.id, OLD.title, OLD.content, OLD.enhanced_content);
    INSERT INTO notes_fts (rowid, title, content, enhanced_content)
      VALUES (NEW.id, NEW.title, NEW.content, NEW.enhanced_content);
  END;
  CREATE TRIGGER IF NOT EXISTS notes_fts_delete AFTER DELETE ON notes BEGIN
    INSERT INTO notes_fts (notes_fts, rowid, title, content, enhanced_content)
      VALUES ('delete', OLD.id, OLD.title, OLD.content, OLD.enhanced_content);
  END`;

/**
 * `notes_fts` itself answers with the ids of `notes`; only its bookkeeping says what is indexed. The inner query reads
 * ids alone, so that a start does not read every note.
 */
const ADD_MISSING = `
  INSERT INTO notes_fts (rowid, title, content, enhanced_content)
  SELECT id, title, content, enhanced_content FROM notes
  WHERE id IN (SELECT id FROM notes WHERE id NOT IN (SELECT id FROM notes_fts_docsize))`;

/** Early versions indexed a note anew whatever changed: deleting a full folder held everything up for seconds. */
const EAGER_TRIGGER = `
  SELECT 1 FROM sqlite_schema WHERE name = 'notes_fts_update' AND sql LIKE '%AFTER UPDATE ON%'`;

/** Without lists for first letters, the first key of a search held everything up for half a second. */
const SLOW_INDEX = "SELECT 1 FROM sqlite_schema WHERE name = 'notes_fts' AND sql NOT LIKE '%prefix%'";

/** Comes before any other write to `notes`: the update of a note that the index lacks would break the index. */
export function indexNotes(db: Database): void {
  if (db.prepare(EAGER_TRIGGER).get()) db.exec('DROP TRIGGER notes_fts_update');
  if (db.prepare(SLOW_INDEX).get()) db.exec('DROP TABLE notes_fts');
  db.exec(CREATE);
  db.exec(ADD_MISSING);
}
