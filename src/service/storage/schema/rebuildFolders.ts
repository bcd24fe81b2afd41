import type { Database } from 'better-sqlite3';

/** The new table's columns, and what stands in for one that the old table lacks. */
const COPIED = {
  id: 'id',
  name: 'name',
  is_default: '0',
  sort_order: '0',
  created_at: 'CURRENT_TIMESTAMP',
  updated_at: 'created_at',
  client_folder_id: 'NULL',
  cloud_id: 'NULL',
  sync_status: "'pending'",
  deleted_at: 'NULL',
  space_id: 'NULL',
} as const;

const CREATE = `
  CREATE TABLE folders_rebuilt (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    is_default INTEGER NOT NULL DEFAULT 0,
    sort_order INTEGER NOT NULL DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    client_folder_id TEXT,
    cloud_id TEXT,
    sync_status TEXT DEFAULT 'pending',
    deleted_at TEXT,
    space_id INTEGER
  )`;

/** Ids stay what they were, and those of deleted folders are not given out again. */
const REPLACE = `
  UPDATE sqlite_sequence SET seq = MAX(seq, COALESCE((SELECT seq FROM sqlite_sequence WHERE name = 'folders'), 0))
    WHERE name = 'folders_rebuilt';
  DROP TABLE folders;
  ALTER TABLE folders_rebuilt RENAME TO folders`;

/** Early versions kept folder names unique over the whole table; since then they are unique among a space's live ones. */
export function rebuildFolders(db: Database): void {
  const definition = db
    .prepare<[], string>("SELECT sql FROM sqlite_schema WHERE name = 'folders'")
    .pluck()
    .get();
  if (!definition || !/\bUNIQUE\b/i.test(definition)) return;
  const columns = new Set(
    db.prepare<[], string>("SELECT name FROM pragma_table_info('folders')").pluck().all(),
  );
  const values = Object.entries(COPIED).map(([column, missing]) => (columns.has(column) ? column : missing));

  // Notes point at the table that is dropped. Enforcement cannot be switched inside a transaction.
  const enforced = db.pragma('foreign_keys', { simple: true });
  db.pragma('foreign_keys = OFF');
  try {
    db.transaction(() => {
      db.exec(CREATE);
      db.exec(`INSERT INTO folders_rebuilt (${Object.keys(COPIED)}) SELECT ${values} FROM folders`);
      db.exec(REPLACE);
    })();
  } finally {
    db.pragma(`foreign_keys = ${enforced}`);
  }
}
