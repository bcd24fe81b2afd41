import type { TableGroup } from './tables.ts';

const NUMBERED = ['notes', 'transcriptions'];

/** Whose the files are that lie beside the database. */
export const fileTables: TableGroup = {
  tables: {
    // For good: a recording that comes back from anywhere must still be known as one that the user has purged.
    purged_notes: { columns: 'client_note_id TEXT PRIMARY KEY' },
    purged_transcriptions: { columns: 'client_transcription_id TEXT PRIMARY KEY' },
    // When the database was last in use, and the stamp that the file beside it bore then.
    last_use: {
      columns: 'id INTEGER PRIMARY KEY, at INTEGER NOT NULL, right_from INTEGER, stamp TEXT NOT NULL',
    },
    // Earlier versions named files by the number of their row. It says whose they are up to the one given here.
    numbered_files: { columns: 'of_table TEXT PRIMARY KEY, up_to INTEGER NOT NULL' },
  },
  indexes: `
    CREATE TRIGGER IF NOT EXISTS purged_notes_delete AFTER DELETE ON notes WHEN OLD.client_note_id IS NOT NULL
      BEGIN INSERT OR IGNORE INTO purged_notes (client_note_id) VALUES (OLD.client_note_id); END;
    CREATE TRIGGER IF NOT EXISTS purged_transcriptions_delete AFTER DELETE ON transcriptions
      WHEN OLD.client_transcription_id IS NOT NULL
      BEGIN INSERT OR IGNORE INTO purged_transcriptions (client_transcription_id) VALUES (OLD.client_transcription_id); END`,
  migrate(db, joined) {
    if (!joined.has('numbered_files')) return;
    const fill = db.prepare(`
      INSERT INTO numbered_files (of_table, up_to)
      SELECT @table, COALESCE((SELECT seq FROM sqlite_sequence WHERE name = @table), 0)`);
    for (const table of NUMBERED) fill.run({ table });
  },
};
