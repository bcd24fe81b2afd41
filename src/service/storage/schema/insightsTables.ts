import type { TableGroup } from './tables.ts';

/** What Insights has worked out of each transcript. All of it can be worked out again. */
export const insightsTables: TableGroup = {
  tables: {
    note_talk: {
      columns: `
        note_id INTEGER PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
        version INTEGER NOT NULL,
        talk TEXT NOT NULL,
        lower BLOB NOT NULL`,
    },
  },
  // Else each look would read past all transcripts, which lie before the meta in their rows
  indexes: `
    CREATE INDEX IF NOT EXISTS idx_notes_imported_speakers ON notes (id)
      WHERE instr(transcript_meta, 'speakerNames');
    CREATE TRIGGER IF NOT EXISTS note_talk_outdated AFTER UPDATE OF transcript ON notes
    BEGIN DELETE FROM note_talk WHERE note_id = NEW.id; END`,
};
