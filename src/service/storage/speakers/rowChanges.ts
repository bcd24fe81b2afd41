/*
 * Records which rows of the speaker tables a piece of work changes, and can put them back later.
 * `recordChanges` copies the tables, runs the work and compares both states; a change with a null
 * `before` is a new row, one with a null `after` a deleted row. `takeBackChanges` goes through
 * such a list and touches a row only if it still looks as the work left it.
 */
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

type Database = Pick<Store, 'sql' | 'operation'>;

const tables = Object.keys(TABLES) as Table[];

const placeOf = (table: Table, row: Row): string => TABLES[table].map((column) => row[column]).join(' ');

/** Does the work, and answers what it has changed. The database compares the rows: there may be ten thousand of them. */
export function recordChanges<Answer>(database: Database, work: () => Answer) {
  const run = (statement: string) => database.sql(statement).run();
  const forget = () => {
    for (const table of tables) run(`DROP TABLE IF EXISTS temp.former_${table}`);
  };
  // Creating a copy fails where one of that name is left. For the same reason `work` must not call
  // `recordChanges` on this connection: the inner call would drop the outer one's copies.
  forget();
  for (const table of tables) run(`CREATE TEMP TABLE former_${table} AS SELECT * FROM ${table}`);
  try {
    // Must be done when it returns: a promise would be compared before its changes are made.
    const answer = work();
    const changes = tables.flatMap((table) => {
      const onlyIn = (one: string, other: string) =>
        database.sql<Row>(`SELECT * FROM ${one} EXCEPT SELECT * FROM ${other}`).all();
      // A changed row comes out of both comparisons, and its key brings the two together. If
      // profile 3 goes from Ann to Anne, `former` has 3 with Ann, `later` has 3 with Anne, and
      // they become one change.
      const former = onlyIn(`temp.former_${table}`, table);
      const later = new Map(
        onlyIn(table, `temp.former_${table}`).map((row) => [placeOf(table, row), row] as const),
      );
      const changed = former.map((before): RowChange => {
        const place = placeOf(table, before);
        const after = later.get(place) ?? null;
        // What is left in `later` after the loop had no former row, so it is reported as new.
        later.delete(place);
        return { table, before, after };
      });
      return [...changed, ...[...later.values()].map((after): RowChange => ({ table, before: null, after }))];
    });
    return { answer, changes };
  } finally {
    forget();
  }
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
  // Null for a missing row, not undefined: the strict comparison with an `after` of null depends
  // on it.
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
    // Goes in the order of the tables, so that a deleted profile is back before `isOrphan` looks
    // for it on behalf of its mappings.
    for (const { table, before, after } of changes)
      if (before && isDeepStrictEqual(find(table, before), after) && !isOrphan(table, before))
        write(database, table, before);
    // New rows go last and backwards, mappings before profiles. By now changed mappings point at
    // their former profile again, so a new profile stays only if some other naming by the user or
    // from voices still needs it.
    for (const { table, before, after } of changes.toReversed())
      if (!before && after && isDeepStrictEqual(find(table, after), after) && !isNamedElsewhere(table, after))
        database.sql(`DELETE FROM ${table} WHERE ${whereKey(table)}`).run(after);
  });
}
