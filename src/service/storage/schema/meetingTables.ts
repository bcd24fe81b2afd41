import type { TableGroup } from './tables.ts';

const tokenColumns = (email: string) => `
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  ${email} TEXT NOT NULL UNIQUE,
  access_token TEXT NOT NULL,
  refresh_token TEXT NOT NULL,
  expires_at INTEGER NOT NULL,
  scope TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP`;

/** Access tokens are stored sealed. */
export const calendarTables: TableGroup = {
  tables: {
    google_calendar_tokens: { columns: tokenColumns('google_email') },
    google_calendars: {
      columns: `
        id TEXT PRIMARY KEY,
        summary TEXT NOT NULL,
        description TEXT,
        background_color TEXT,
        is_selected INTEGER NOT NULL DEFAULT 1,
        sync_token TEXT,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
      added: {
        account_email: 'TEXT',
        sync_token_expires_at: 'INTEGER',
        is_primary: 'INTEGER NOT NULL DEFAULT 0',
      },
    },
    microsoft_calendar_tokens: { columns: tokenColumns('microsoft_email') },
    microsoft_calendars: {
      columns: `
        id TEXT PRIMARY KEY,
        summary TEXT NOT NULL,
        background_color TEXT,
        is_selected INTEGER NOT NULL DEFAULT 1,
        is_primary INTEGER NOT NULL DEFAULT 0,
        sync_token TEXT,
        sync_token_expires_at INTEGER,
        account_email TEXT,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
    calendar_events: {
      columns: `
        id TEXT PRIMARY KEY,
        calendar_id TEXT NOT NULL,
        summary TEXT,
        start_time TEXT NOT NULL,
        end_time TEXT NOT NULL,
        is_all_day INTEGER NOT NULL DEFAULT 0,
        status TEXT NOT NULL DEFAULT 'confirmed',
        hangout_link TEXT,
        conference_data TEXT,
        organizer_email TEXT,
        attendees_count INTEGER DEFAULT 0,
        synced_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
      added: {
        provider: "TEXT NOT NULL DEFAULT 'google'",
        availability_status: "TEXT NOT NULL DEFAULT 'unknown'",
        self_response_status: "TEXT NOT NULL DEFAULT 'unknown'",
        attendees: 'TEXT',
      },
    },
    calendar_event_copies: {
      columns: `
        id TEXT NOT NULL,
        provider TEXT NOT NULL,
        calendar_id TEXT NOT NULL,
        event TEXT NOT NULL,
        PRIMARY KEY (id, calendar_id)`,
    },
    settled_events: {
      columns: `
        event_id TEXT PRIMARY KEY,
        start_time TEXT NOT NULL`,
    },
    apple_calendars: {
      columns: `
        id TEXT PRIMARY KEY,
        title TEXT NOT NULL,
        color TEXT,
        source_name TEXT,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
    contacts: {
      columns: `
        email TEXT PRIMARY KEY,
        display_name TEXT,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        updated_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
  },
};

export const speakerTables: TableGroup = {
  tables: {
    speaker_profiles: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        display_name TEXT NOT NULL,
        email TEXT,
        embedding BLOB NOT NULL,
        sample_count INTEGER DEFAULT 1,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        updated_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
    speaker_mappings: {
      columns: `
        note_id INTEGER NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
        speaker_id TEXT NOT NULL,
        profile_id INTEGER REFERENCES speaker_profiles(id) ON DELETE SET NULL,
        display_name TEXT NOT NULL,
        PRIMARY KEY (note_id, speaker_id)`,
    },
    note_speaker_embeddings: {
      columns: `
        note_id INTEGER NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
        speaker_id TEXT NOT NULL,
        embedding BLOB NOT NULL,
        PRIMARY KEY (note_id, speaker_id)`,
    },
    voice_directory_skips: {
      columns: `
        item_key TEXT PRIMARY KEY,
        note_id INTEGER,
        speaker_id TEXT,
        skip_group INTEGER NOT NULL,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
    voice_directory_splits: {
      columns: `
        split_id INTEGER NOT NULL,
        item_key TEXT NOT NULL,
        side INTEGER NOT NULL,
        PRIMARY KEY (split_id, item_key)`,
    },
    voice_directory_applies: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        profile_id INTEGER NOT NULL,
        created_profile INTEGER NOT NULL DEFAULT 0,
        profile_before TEXT,
        profile_after_count INTEGER,
        display_name TEXT NOT NULL,
        members TEXT NOT NULL,
        split_id INTEGER,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        undone_at DATETIME`,
    },
  },
};
