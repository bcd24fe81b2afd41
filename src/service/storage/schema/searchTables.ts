import type { TableGroup } from './tables.ts';

const MARK = "INSERT OR REPLACE INTO unread_notes (note_id, changed_at) VALUES (NEW.id, unixepoch('subsec'))";

/** The part of a note that the index of meanings once read; what stands behind it was never found. */
const ONCE_READ = 26_000;

/** What the searches have still to read, and where words of deleted texts may still stand. */
export const searchTables: TableGroup = {
  tables: {
    unread_notes: { columns: 'note_id INTEGER PRIMARY KEY, changed_at REAL NOT NULL' },
    traces_of_deleted: { columns: 'place TEXT PRIMARY KEY' },
    /** A column for each thing that the index of words has learned to find: once it joins, all texts are read anew. */
    word_index_form: {
      columns: 'numbers_in_one_piece INTEGER',
      added: { people: 'INTEGER', dotless_i: 'INTEGER' },
    },
  },
  indexes: `
    CREATE TRIGGER IF NOT EXISTS unread_notes_insert AFTER INSERT ON notes WHEN NEW.deleted_at IS NULL
      BEGIN ${MARK}; END;
    CREATE TRIGGER IF NOT EXISTS unread_notes_update
      AFTER UPDATE OF title, content, enhanced_content, space_id, folder_id, deleted_at ON notes
      WHEN (OLD.title, OLD.content, OLD.enhanced_content, OLD.space_id, OLD.folder_id, OLD.deleted_at) IS NOT
        (NEW.title, NEW.content, NEW.enhanced_content, NEW.space_id, NEW.folder_id, NEW.deleted_at)
      BEGIN ${MARK}; END;
    CREATE TRIGGER IF NOT EXISTS unread_notes_delete AFTER DELETE ON notes
      BEGIN ${MARK.replace('NEW', 'OLD')}; END`,
  migrate(db, joined) {
    // Earlier versions left there what they deleted, and read for its meaning only the summary of a note that has one
    if (joined.has('traces_of_deleted'))
      db.exec(`
        INSERT INTO traces_of_deleted (place) VALUES ('word index'), ('free pages');
        INSERT OR IGNORE INTO unread_notes (note_id, changed_at) SELECT id, 0 FROM notes
          WHERE enhanced_content <> '' AND content <> '' AND deleted_at IS NULL`);
    if (joined.has('word_index_form.dotless_i'))
      db.exec(`
        INSERT OR IGNORE INTO unindexed_texts (of_table, id) SELECT 'notes', id FROM notes;
        INSERT OR IGNORE INTO unindexed_texts (of_table, id) SELECT 'transcriptions', id FROM transcriptions`);
    if (!joined.has('unread_notes')) return;
    db.prepare(`
      INSERT OR IGNORE INTO unread_notes (note_id, changed_at) SELECT id, 0 FROM notes
      WHERE length(COALESCE(NULLIF(enhanced_content, ''), content)) > ?`).run(ONCE_READ);
  },
};
