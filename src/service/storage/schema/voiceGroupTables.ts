import type { TableGroup } from './tables.ts';

const READ = [
  'title',
  'created_at',
  'participants',
  'transcript',
  'transcript_meta',
  'calendar_event_id',
  'deleted_at',
];
const of = (row: 'OLD' | 'NEW') => READ.map((column) => `${row}.${column}`).join(', ');

/** What the grouping of the voices has found, and what it must know to keep it. */
export const voiceGroupTables: TableGroup = {
  tables: {
    voice_groups: { columns: 'of TEXT PRIMARY KEY, state TEXT NOT NULL, value TEXT NOT NULL' },
    // A word typed into a note says nothing of the voices in its transcript
    voiced_note_changes: { columns: 'note_id INTEGER PRIMARY KEY, changes INTEGER NOT NULL' },
  },
  indexes: `
    CREATE TRIGGER IF NOT EXISTS voiced_note_changes_update AFTER UPDATE OF ${READ.join(', ')} ON notes
      WHEN (${of('OLD')}) IS NOT (${of('NEW')})
      BEGIN
        INSERT INTO voiced_note_changes (note_id, changes) VALUES (NEW.id, 1)
          ON CONFLICT DO UPDATE SET changes = changes + 1;
      END;
    CREATE TRIGGER IF NOT EXISTS voiced_note_changes_delete AFTER DELETE ON notes
      BEGIN DELETE FROM voiced_note_changes WHERE note_id = OLD.id; END`,
};
