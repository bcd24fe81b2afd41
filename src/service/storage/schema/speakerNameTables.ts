import { rebuildGroupMembers } from '../speakers/deriveGroupMembers.ts';
import type { TableGroup } from './tables.ts';

/** Names from the Voices screen that are older than the `source` column are known by that screen's own records. */
const MARK_VOICES_NAMES = `
  UPDATE speaker_mappings SET source = 'voices' WHERE source IS NULL AND (note_id, speaker_id) IN (
    SELECT json_extract(a.members, m.fullkey || '.noteId'), s.value
    FROM voice_directory_applies a, json_each(iif(json_valid(a.members), a.members, '[]')) m,
      json_each(iif(m.type = 'object', m.value, '{}'), '$.speakers') s
    WHERE a.undone_at IS NULL AND typeof(m.key) = 'integer')`;

export const speakerProvenanceTables: TableGroup = {
  addedTo: {
    speaker_mappings: { source: 'TEXT', similarity: 'REAL', created_at: 'DATETIME', joined: 'INTEGER' },
  },
  tables: {
    // A row holds the voice itself, so it outlives the note in which the voice was heard.
    speaker_profile_rejections: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        profile_id INTEGER NOT NULL REFERENCES speaker_profiles(id) ON DELETE CASCADE,
        note_id INTEGER,
        speaker_id TEXT,
        embedding BLOB NOT NULL,
        correction_id INTEGER,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
    speaker_corrections: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        note_id INTEGER NOT NULL,
        speaker_id TEXT NOT NULL,
        from_profile_id INTEGER,
        to_profile_id INTEGER,
        from_name TEXT,
        to_name TEXT,
        items TEXT NOT NULL,
        profile_before TEXT,
        profile_after TEXT,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        undone_at DATETIME`,
    },
    // It goes with the name that it tells of, whichever version takes that off or gives another
    speaker_namings: {
      columns: `
        note_id INTEGER NOT NULL,
        speaker_id TEXT NOT NULL,
        done BLOB NOT NULL,
        PRIMARY KEY (note_id, speaker_id),
        FOREIGN KEY (note_id, speaker_id) REFERENCES speaker_mappings(note_id, speaker_id) ON DELETE CASCADE`,
    },
  },
  indexes: `
    CREATE INDEX IF NOT EXISTS idx_speaker_profile_rejections_profile ON speaker_profile_rejections (profile_id)`,
  migrate: (db) => void db.exec(MARK_VOICES_NAMES),
};

export const calendarGroupTables: TableGroup = {
  tables: {
    calendar_group_members: {
      columns: `
        group_email TEXT NOT NULL,
        profile_id INTEGER NOT NULL REFERENCES speaker_profiles(id) ON DELETE CASCADE,
        note_id INTEGER,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        PRIMARY KEY (group_email, profile_id)`,
    },
  },
  indexes:
    'CREATE INDEX IF NOT EXISTS idx_calendar_group_members_profile ON calendar_group_members (profile_id)',
  migrate(db, joined) {
    if (joined.has('calendar_group_members')) rebuildGroupMembers((text) => db.prepare(text));
  },
};
