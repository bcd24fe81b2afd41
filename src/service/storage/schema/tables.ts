import type { Database } from 'better-sqlite3';

/** What shipped once is frozen: files of every version are out there. A new column joins at the end of `added`. */
export interface Table {
  /** Columns and keys that the table was first made with. */
  readonly columns: string;
  /** What later versions added. */
  readonly added?: Readonly<Record<string, string>>;
}

/** A group of tables that belong together. */
export interface TableGroup {
  readonly tables: Readonly<Record<string, Table>>;
  /** Indexes and triggers, each made only where it is missing. */
  readonly indexes?: string;
}

/** SQL for a random UUID of version 4. */
export const NEW_CLIENT_ID = `
  lower(hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2) || '-' ||
    substr('89AB', 1 + (random() & 3), 1) || substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6)))`;

function existingColumns(db: Database): Set<string> {
  const columns = db.prepare<[], string>(`
    SELECT t.name || '.' || c.name FROM sqlite_schema t JOIN pragma_table_info(t.name) c
    WHERE t.type = 'table' AND t.sql NOT LIKE 'CREATE VIRTUAL%'`);
  return new Set(columns.pluck().all());
}

/** Makes what is missing, and says which columns joined, as "table.column". */
export function completeTables(db: Database, groups: readonly TableGroup[]): Set<string> {
  const existing = existingColumns(db);
  const joined = new Set<string>();
  for (const [name, { columns, added = {} }] of groups.flatMap(({ tables }) => Object.entries(tables))) {
    db.exec(`CREATE TABLE IF NOT EXISTS ${name} (${columns})`);
    for (const [column, definition] of Object.entries(added)) {
      if (existing.has(`${name}.${column}`)) continue;
      db.exec(`ALTER TABLE ${name} ADD COLUMN ${column} ${definition}`);
      joined.add(`${name}.${column}`);
    }
  }
  return joined;
}
