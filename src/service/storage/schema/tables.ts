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
  /** Columns that it adds to the tables of earlier groups. */
  readonly addedTo?: Readonly<Record<string, Table['added']>>;
  /** Indexes and triggers, each made only where it is missing. */
  readonly indexes?: string;
  /** Brings old rows into its form. Runs at every start, once all tables stand; `joined` is what is new in this one. */
  migrate?(db: Database, joined: ReadonlySet<string>): void;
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

/** Makes what is missing, and says what joined: tables by name, columns as "table.column". */
export function completeTables(db: Database, groups: readonly TableGroup[]): Set<string> {
  const existing = existingColumns(db);
  const joined = new Set<string>();
  const existingTables = new Set([...existing].map((column) => column.split('.')[0]));
  const addColumns = (name: string, added: Table['added'] = {}) => {
    for (const [column, definition] of Object.entries(added)) {
      if (existing.has(`${name}.${column}`)) continue;
      db.exec(`ALTER TABLE ${name} ADD COLUMN ${column} ${definition}`);
      joined.add(`${name}.${column}`);
    }
  };
  for (const { tables, addedTo = {} } of groups) {
    for (const [name, { columns, added }] of Object.entries(tables)) {
      db.exec(`CREATE TABLE IF NOT EXISTS ${name} (${columns})`);
      if (!existingTables.has(name)) joined.add(name);
      addColumns(name, added);
    }
    for (const [name, added] of Object.entries(addedTo)) addColumns(name, added);
  }
  return joined;
}
