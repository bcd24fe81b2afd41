import type { TableGroup } from './tables.ts';

/** Labels belong to this device: nothing of them is synced. */
export const labelTables: TableGroup = {
  tables: {
    labels: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        name TEXT NOT NULL,
        color TEXT NOT NULL DEFAULT 'slate',
        description TEXT,
        kb_space TEXT,
        auto_apply INTEGER NOT NULL DEFAULT 1,
        excluded_features TEXT,
        last_used_at DATETIME,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        updated_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
    // A rejected link is how a refusal is remembered. `source` tells who made the link first.
    note_labels: {
      columns: `
        note_id INTEGER NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
        label_id INTEGER NOT NULL REFERENCES labels(id) ON DELETE CASCADE,
        state TEXT NOT NULL CHECK (state IN ('applied', 'suggested', 'rejected')),
        source TEXT NOT NULL CHECK (source IN ('user', 'auto')),
        score REAL,
        reason TEXT,
        confirmed_at DATETIME,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        PRIMARY KEY (note_id, label_id)`,
    },
    label_prefs: { columns: 'key TEXT PRIMARY KEY, value TEXT' },
  },
  indexes: `
    CREATE UNIQUE INDEX IF NOT EXISTS idx_labels_name ON labels (name COLLATE NOCASE);
    CREATE INDEX IF NOT EXISTS idx_note_labels_label_state ON note_labels (label_id, state);
    CREATE INDEX IF NOT EXISTS idx_note_labels_state ON note_labels (state)`,
};
