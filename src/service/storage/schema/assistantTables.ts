import type { TableGroup } from './tables.ts';

export const actionTables: TableGroup = {
  tables: {
    actions: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        name TEXT NOT NULL,
        description TEXT NOT NULL DEFAULT '',
        prompt TEXT NOT NULL,
        icon TEXT NOT NULL DEFAULT 'sparkles',
        is_builtin INTEGER NOT NULL DEFAULT 0,
        sort_order INTEGER NOT NULL DEFAULT 0,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        updated_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
      added: { translation_key: 'TEXT' },
    },
  },
};

export const conversationTables: TableGroup = {
  tables: {
    agent_conversations: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        title TEXT NOT NULL DEFAULT 'Untitled',
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        updated_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
      added: {
        archived_at: 'DATETIME',
        cloud_id: 'TEXT', // retired
        note_id: 'INTEGER',
        space_id: 'INTEGER',
        folder_id: 'INTEGER',
        client_conversation_id: 'TEXT',
        sync_status: "TEXT DEFAULT 'pending'", // retired
        deleted_at: 'TEXT',
      },
    },
    agent_messages: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        conversation_id INTEGER NOT NULL REFERENCES agent_conversations(id) ON DELETE CASCADE,
        role TEXT NOT NULL CHECK (role IN ('user', 'assistant', 'system')),
        content TEXT NOT NULL,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
      added: { metadata: 'TEXT' },
    },
  },
  indexes: `
    CREATE INDEX IF NOT EXISTS idx_agent_conversations_note ON agent_conversations (note_id);
    CREATE INDEX IF NOT EXISTS idx_agent_conversations_container ON agent_conversations (space_id, folder_id);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_conversations_client_id ON agent_conversations (client_conversation_id);
    CREATE INDEX IF NOT EXISTS idx_agent_messages_conversation ON agent_messages (conversation_id);`,
};
