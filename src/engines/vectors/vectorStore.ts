/*
 * Keeps named collections of vectors with JSON payloads in one SQLite database, and finds the
 * nearest by cosine. A name leads through the table of collections to a number and a size, from
 * which its collection is opened once and then remembered. Collections share the store's one
 * connection, and a point's payload and vector are written in one transaction. A name must be
 * created before it can be opened.
 */
import Database from 'better-sqlite3';
import { load } from 'sqlite-vec';

/** The most neighbours that the extension looks for. */
const MAX_LIMIT = 4096;

export interface Point {
  id: number;
  vector: number[];
  payload?: Record<string, unknown>;
}

export interface Filter {
  must?: Array<{ key: string; match: { value: unknown } | { any: unknown[] } }>;
}

const toBlob = (vector: readonly number[]) => Buffer.from(Float32Array.from(vector).buffer);
/** A vector of zeros has no direction, and so no cosine with any other. */
const hasDirection = (vector: readonly number[]) => vector.some((value) => value !== 0);

const IS = '(payload -> ?) = ?';
/**
 * Compares SQL values, so true and 1 count as equal here. An empty list matches nothing, and
 * neither does a null in the list.
 */
const ANY = '(payload ->> ?) IN (SELECT value FROM json_each(?))';

/**
 * Conditions and values must keep the same order, two values to each condition. A key kind that
 * must be "note" gives TRUE AND (payload -> ?) = ? with $."kind" and "note". The quotes keep a dot
 * within a key from being read as a step into the payload.
 */
function conditionOf({ must = [] }: Filter): { sql: string; values: string[] } {
  return {
    sql: ['TRUE', ...must.map(({ match }) => ('any' in match ? ANY : IS))].join(' AND '),
    values: must.flatMap(({ key, match }) => [
      `$.${JSON.stringify(key)}`,
      JSON.stringify('any' in match ? match.any : match.value),
    ]),
  };
}

/** One collection, as two tables named by its number: the payloads, and the vectors that are searched. */
export class Collection {
  readonly size: number;
  readonly #db: Database.Database;
  readonly #points: string;
  readonly #vectors: string;

  constructor(db: Database.Database, { id, size }: { id: number; size: number }) {
    this.size = size;
    this.#db = db;
    this.#points = `points_${id}`;
    this.#vectors = `vectors_${id}`;
    db.exec(`
      CREATE TABLE IF NOT EXISTS ${this.#points} (id INTEGER PRIMARY KEY, payload BLOB NOT NULL);
      CREATE VIRTUAL TABLE IF NOT EXISTS ${this.#vectors} USING vec0(vector float[${size}] distance_metric=cosine)`);
  }

  upsert(points: readonly Point[]): void {
    const putPayload = this.#db.prepare(`INSERT INTO ${this.#points} (id, payload) VALUES (?, jsonb(?))`);
    const putVector = this.#db.prepare(`INSERT INTO ${this.#vectors} (rowid, vector) VALUES (?, ?)`);
    this.#db.transaction(() => {
      for (const { id, vector, payload = {} } of points) {
        // A plain INSERT fails on an id that is there, so the old rows go first. The transaction
        // inside delete becomes a savepoint of this one. Of two points with one id, the later
        // stays.
        this.delete([id]);
        putPayload.run(id, JSON.stringify(payload));
        // Without a direction only the payload is kept: idsWhere finds such a point, retrieve and
        // search don't. better-sqlite3 binds a number as a float, and vec0 takes only integers as
        // rowid, hence BigInt.
        if (hasDirection(vector)) putVector.run(BigInt(id), toBlob(vector));
      }
    })();
  }

  delete(ids: readonly number[]): void {
    const removals = [this.#points, this.#vectors].map((table) =>
      this.#db.prepare(`DELETE FROM ${table} WHERE rowid = ?`),
    );
    this.#db.transaction(() => {
      for (const id of ids) for (const removal of removals) removal.run(BigInt(id));
    })();
  }

  idsWhere(filter: Filter): number[] {
    const { sql, values } = conditionOf(filter);
    return this.#db
      .prepare<string[], number>(`SELECT id FROM ${this.#points} WHERE ${sql}`)
      .pluck()
      .all(...values);
  }

  retrieve(ids: readonly number[]): Point[] {
    const read = this.#db.prepare<[bigint], { vector: Buffer; payload: string }>(`
      SELECT vector, json(payload) AS payload FROM ${this.#vectors} v JOIN ${this.#points} ON id = v.rowid
      WHERE v.rowid = ?`);
    return ids.flatMap((id) => {
      const row = read.get(BigInt(id));
      if (!row) return [];
      // The copy has a buffer of its own that starts at byte 0, whereas a Buffer may be a view
      // into a larger one.
      const vector = Array.from(new Float32Array(new Uint8Array(row.vector).buffer));
      return { id, vector, payload: JSON.parse(row.payload) };
    });
  }

  /** Best first. The score is the cosine. */
  search(vector: readonly number[], limit: number, filter?: Filter | null) {
    if (!hasDirection(vector)) return [];
    const { sql, values } = conditionOf(filter ?? {});
    // The filter works inside the search for neighbours. Applied afterwards, it would strike
    // points from those found and leave too few.
    const among = values.length > 0 ? `AND rowid IN (SELECT id FROM ${this.#points} WHERE ${sql})` : '';
    // A limit of 5000 is cut to 4096. A distance of 0.25 becomes a score of 0.75, and an opposite
    // vector, at distance 2, gets -1.
    return this.#db
      .prepare<unknown[], { id: number; distance: number; payload: string }>(`
        WITH nearest AS MATERIALIZED (SELECT rowid, distance FROM ${this.#vectors} WHERE vector MATCH ? AND k = ? ${among})
        SELECT id, distance, json(payload) AS payload
        FROM nearest JOIN ${this.#points} ON id = nearest.rowid ORDER BY distance, id`)
      .all(toBlob(vector), BigInt(Math.min(limit, MAX_LIMIT)), ...values)
      .map(({ id, distance, payload }) => ({
        id,
        version: 0,
        score: 1 - distance,
        payload: JSON.parse(payload),
      }));
  }
}

/** Named collections of vectors in one SQLite file. */
export class VectorStore {
  readonly #db: Database.Database;
  readonly #open = new Map<string, Collection>();

  constructor(path: string) {
    this.#db = new Database(path);
    load(this.#db);
    this.#db.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      PRAGMA mmap_size = ${256 << 20};
      CREATE TABLE IF NOT EXISTS collections (id INTEGER PRIMARY KEY, name TEXT UNIQUE NOT NULL, size INTEGER NOT NULL)`);
  }

  collection(name: string): Collection | undefined {
    if (this.#open.has(name)) return this.#open.get(name);
    const row = this.#db
      .prepare<[string], { id: number; size: number }>('SELECT id, size FROM collections WHERE name = ?')
      .get(name);
    // Only a name that was found is remembered, so one that is created later is still found.
    if (row) this.#open.set(name, new Collection(this.#db, row));
    return this.#open.get(name);
  }

  create(name: string, size: number): void {
    if (!Number.isInteger(size) || size <= 0) throw new Error('The size of a vector must be a whole number');
    // A name that is taken fails on UNIQUE. The collection's own tables come with its first
    // opening.
    this.#db.prepare('INSERT INTO collections (name, size) VALUES (?, ?)').run(name, size);
  }

  close(): void {
    this.#db.close();
  }
}
