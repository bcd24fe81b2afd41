import { isDeepStrictEqual } from 'node:util';
import type { Store } from '../store.ts';

type Row = Record<string, unknown>;

/** What the naming of a voice changes, with the columns that name a row. Each table may point at those before it. */
const TABLES = {
  speaker_profiles: ['id'],
  speaker_mappings: ['note_id', 'speaker_id'],
  speaker_profile_rejections: ['id'],
} as const;
type Table = keyof typeof TABLES;

export interface RowChange {
  table: Table;
  before: Row | null;
  after: Row | null;
}

type Rows = Map<string, { table: Table; row: Row }>;
type Database = Pick<Store, 'sql' | 'operation'>;

const tables = Object.keys(TABLES) as Table[];

const placeOf = (table: Table, row: Row): string =>
  [table, ...TABLES[table].map((column) => row[column])].join(' ');

const allRows = (database: Database): Rows =>
  new Map(
    tables.flatMap((table) =>
      database
        .sql<Row>(`SELECT * FROM ${table}`)
        .all()
        .map((row) => [placeOf(table, row), { table, row }] as const),
    ),
  );

/** Does the work, and answers what it has changed. */
export function recordChanges<Answer>(database: Database, work: () => Answer) {
  const before = allRows(database);
  const answer = work();
  const after = allRows(database);
  const changes = [...new Map([...before, ...after])].flatMap(([place, { table }]): RowChange[] => {
    const change = { table, before: before.get(place)?.row ?? null, after: after.get(place)?.row ?? null };
    return isDeepStrictEqual(change.before, change.after) ? [] : [change];
  });
  return { answer, changes };
}

const isKey = (table: Table, column: string): boolean =>
  (TABLES[table] as readonly string[]).includes(column);

const whereKey = (table: Table): string =>
  TABLES[table].map((column) => `${column} = @${column}`).join(' AND ');

function write(database: Database, table: Table, row: Row): void {
  const columns = Object.keys(row);
  const updates = columns.filter((column) => !isKey(table, column)).map((column) => `${column} = @${column}`);
  database
    .sql(`
      INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map((column) => `@${column}`).join(', ')})
      ON CONFLICT DO UPDATE SET ${updates.join(', ')}`)
    .run(row);
}

/** Puts back what stood before the changes. A row that has been changed once more since stays. */
export function takeBackChanges(database: Database, changes: readonly RowChange[]): void {
  const find = (table: Table, row: Row) =>
    database.sql<Row>(`SELECT * FROM ${table} WHERE ${whereKey(table)}`).get(row) ?? null;
  const exists = (select: string, value: unknown) => database.sql(select).get(value) !== undefined;
  /** Its person or its note is gone for good. */
  const isOrphan = (table: Table, { profile_id, note_id }: Row) =>
    (typeof profile_id === 'number' && !exists('SELECT 1 FROM speaker_profiles WHERE id = ?', profile_id)) ||
    (table === 'speaker_mappings' && !exists('SELECT 1 FROM notes WHERE id = ?', note_id));
  const isNamedElsewhere = (table: Table, { id }: Row) =>
    table === 'speaker_profiles' &&
    exists("SELECT 1 FROM speaker_mappings WHERE profile_id = ? AND source IN ('user', 'voices')", id);
  database.operation('Error taking changes back', () => {
    for (const { table, before, after } of changes)
      if (before && isDeepStrictEqual(find(table, before), after) && !isOrphan(table, before))
        write(database, table, before);
    for (const { table, before, after } of changes.toReversed())
      if (!before && after && isDeepStrictEqual(find(table, after), after) && !isNamedElsewhere(table, after))
        database.sql(`DELETE FROM ${table} WHERE ${whereKey(table)}`).run(after);
  });
}
