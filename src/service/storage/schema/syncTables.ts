import { NOTE_TRASH_DAYS } from '../../../shared/storage/noteTrash.ts';
import type { TableGroup } from './tables.ts';

/** How the rows of one kind are known to sync. `row` names a row of the table in the SQL around it. */
interface SyncedTable {
  table: string;
  /** The same on every device. */
  stableId(row: string): string;
  /** Empty for the personal space. */
  space(row: string): string;
  /** Which of its rows sync. Notes and folders do in Recently deleted, too. */
  synced: string;
}

const entries = (table: string, column: string): SyncedTable => ({
  table,
  stableId: (row) => `lower(${row}.${column})`,
  space: () => "''",
  synced: 'deleted_at IS NULL',
});

const notes: SyncedTable = {
  table: 'notes',
  stableId: (row) => `${row}.client_note_id`,
  space: (row) => `COALESCE((SELECT shared_space_id FROM folders WHERE id = ${row}.folder_id), '')`,
  synced: 'TRUE',
};

export const SYNCED_TABLES = {
  folder: {
    table: 'folders',
    stableId: (row) => `iif(${row}.is_default = 1, 'default:' || ${row}.name, ${row}.client_folder_id)`,
    space: (row) => `COALESCE(${row}.shared_space_id, '')`,
    synced: 'TRUE',
  },
  note: notes,
  dictionary: entries('custom_dictionary', 'word'),
  snippet: entries('snippets', 'trigger'),
} as const satisfies Record<string, SyncedTable>;

const NOW_MS = "CAST((julianday('now') - 2440587.5) * 86400000 AS INTEGER)";
const BY_USER = 'NOT EXISTS (SELECT 1 FROM sync_quiet)';
/** From the first pass until the user turns sync off. */
const IS_ON = "EXISTS (SELECT 1 FROM sync_meta WHERE key = 'kinds')";
const IS_LONG_OFF = `NOT ${IS_ON} AND EXISTS
  (SELECT 1 FROM sync_meta WHERE key = 'offSince' AND value < datetime('now', '-${NOTE_TRASH_DAYS} days'))`;

/** `SyncRecord` has the table of what this leads to. */
const mark = (kind: string, stableId: string, space: string, where: string, from = '', byUser = BY_USER) => `
  INSERT INTO sync_records (space, kind, local_id, edited, changed_at)
  SELECT ${space}, '${kind}', ${stableId}, ${byUser}, iif(${byUser}, ${NOW_MS}, 0) ${from}
  WHERE ${stableId} IS NOT NULL AND ${where}
  ON CONFLICT (space, kind, local_id) DO UPDATE SET
    dirty = 1, marks = marks + 1, edited = edited OR excluded.edited,
    changed_at = CASE WHEN excluded.edited THEN excluded.changed_at
      WHEN dirty = 0 THEN 0 ELSE changed_at + (changed_at > 0) END;`;

/** All that a note holds that travels. All of its columns are kept, as what a later version adds to them needs no other writer here. */
const asItStands = (
  columns: readonly string[],
) => `json_object(${columns.map((column) => `'${column}', n.${column}`)},
      'folderId', (SELECT ${SYNCED_TABLES.folder.stableId('f')} FROM folders f WHERE f.id = n.folder_id),
      'speakers', json((
        SELECT json_group_array(json_object('id', speaker_id, 'name', display_name, 'source', source))
        FROM speaker_mappings WHERE note_id = n.id)))`;

/** A note is as it was last synced before the first word of a person that has not gone up. */
const keepCommon = (noteId: string, columns: readonly string[]) => `
  UPDATE sync_versions SET common = (
    SELECT ${asItStands(columns)}
    FROM notes n WHERE n.client_note_id = sync_versions.local_id)
  WHERE kind = 'note' AND local_id = (SELECT client_note_id FROM notes WHERE id = ${noteId}) AND ${BY_USER} AND NOT EXISTS
    (SELECT 1 FROM sync_records r WHERE r.local_id = sync_versions.local_id AND r.kind = 'note' AND r.edited = 1);`;

/** What went up without an answer stands in the note itself, until that is written again. */
const keepSent = (noteId: string, columns: readonly string[]) => `
  UPDATE sync_sent SET common = ${asItStands(columns)}
  FROM notes n WHERE n.id = ${noteId} AND note_id = n.id AND common = '';`;

const COMMONS = [
  ['notes', 'UPDATE', 'OLD.id'],
  ['speaker_mappings', 'INSERT', 'NEW.note_id'],
  ['speaker_mappings', 'UPDATE', 'OLD.note_id'],
  ['speaker_mappings', 'DELETE', 'OLD.note_id'],
] as const;

function rowTriggers(kind: string, { table, stableId, space }: SyncedTable): Array<[string, string]> {
  const markRow = (row: string, where = 'TRUE') => mark(kind, stableId(row), space(row), where);
  const hasMoved = `(${stableId('OLD')} IS NOT ${stableId('NEW')} OR ${space('OLD')} <> ${space('NEW')})`;
  const isOfOld = `kind = '${kind}' AND local_id = ${stableId('OLD')}`;
  const forget = `DELETE FROM sync_unknown WHERE ${isOfOld}; UPDATE sync_versions SET common = NULL WHERE ${isOfOld};`;
  return [
    [`${table}_insert`, `AFTER INSERT ON ${table} BEGIN ${markRow('NEW')} END`],
    [`${table}_update`, `AFTER UPDATE ON ${table} BEGIN ${markRow('NEW')} ${markRow('OLD', hasMoved)} END`],
    [`${table}_delete`, `AFTER DELETE ON ${table} BEGIN ${markRow('OLD')} ${forget} END`],
  ];
}

const markNotes = (where: string, space: string, byUser?: string) =>
  mark('note', 'n.client_note_id', space, where, 'FROM notes n', byUser);

/** A speaker's name belongs to its note. */
const speakerTrigger = (event: string, row: string): [string, string] => [
  `speaker_mappings_${event}`,
  `AFTER ${event} ON speaker_mappings BEGIN ${markNotes(`n.id = ${row}.note_id`, notes.space('n'))} END`,
];

const MARKS: Array<[string, string]> = [
  ...Object.entries(SYNCED_TABLES).flatMap(([kind, table]) => rowTriggers(kind, table)),
  speakerTrigger('insert', 'NEW'),
  speakerTrigger('update', 'NEW'),
  speakerTrigger('delete', 'OLD'),
  // Nobody has changed the notes that a folder takes along
  [
    'folders_share',
    `AFTER UPDATE OF shared_space_id ON folders WHEN OLD.shared_space_id IS NOT NEW.shared_space_id BEGIN
      ${markNotes('n.folder_id = NEW.id', SYNCED_TABLES.folder.space('NEW'), 'FALSE')}
      ${markNotes('n.folder_id = NEW.id', SYNCED_TABLES.folder.space('OLD'), 'FALSE')} END`,
  ],
];

/** Triggers mark every write of a synced row, whatever code made it. What really changed is found out at a pass. */
export const syncTables: TableGroup = {
  tables: {
    sync_records: {
      columns: `
        space TEXT NOT NULL DEFAULT '',
        kind TEXT NOT NULL,
        local_id TEXT NOT NULL,
        rid TEXT,
        seq INTEGER NOT NULL DEFAULT 0,
        body_hash TEXT,
        dirty INTEGER NOT NULL DEFAULT 1,
        changed_at INTEGER,
        updated_at INTEGER,
        edited INTEGER NOT NULL DEFAULT 0,
        marks INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (space, kind, local_id)`,
      added: { aside: 'INTEGER NOT NULL DEFAULT 0', since: 'INTEGER NOT NULL DEFAULT 0' },
    },
    sync_meta: { columns: 'key TEXT PRIMARY KEY, value TEXT' },
    // Holds a row only within a quiet operation. Triggers call no function of ours: other programs may write too.
    sync_quiet: { columns: 'id INTEGER PRIMARY KEY' },
    // Pulled notes whose transcript waits for the end of a post-meeting pass.
    sync_deferred: {
      columns:
        'local_id TEXT PRIMARY KEY, payload TEXT NOT NULL, base_hash TEXT NOT NULL, created_at INTEGER NOT NULL',
    },
    // Shared records under a key version that has not arrived.
    sync_waiting: {
      columns: `
        space TEXT NOT NULL, rid TEXT NOT NULL, seq INTEGER NOT NULL, version INTEGER NOT NULL,
        PRIMARY KEY (space, rid)`,
    },
    // Notes that lie in Recently deleted only because they left a shared folder. They may come back into it.
    sync_evicted: { columns: 'note_id INTEGER PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE' },
    // What a newer version has written into the record of a row, and this one has no place for.
    sync_unknown: {
      columns:
        'kind TEXT NOT NULL, local_id TEXT NOT NULL, fields TEXT NOT NULL, PRIMARY KEY (kind, local_id)',
    },
    // Of each synced row: the names of the versions that it was made from, the newest first; the space where that one stands;
    // of a note that holds other words by now, what it was; and the name of one that went up without an answer.
    sync_versions: {
      columns: `
        kind TEXT NOT NULL, local_id TEXT NOT NULL, names TEXT NOT NULL, space TEXT NOT NULL,
        has_left INTEGER NOT NULL DEFAULT 0, common TEXT, sent TEXT,
        PRIMARY KEY (kind, local_id)`,
    },
    // What a note was in such a version: empty while it still is. It is no column there, as an earlier version could write no row then.
    sync_sent: {
      columns:
        'note_id INTEGER PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE, name TEXT NOT NULL, common TEXT NOT NULL',
    },
    sync_key_pins: {
      columns: 'user_id TEXT PRIMARY KEY, public_key TEXT NOT NULL, first_seen INTEGER NOT NULL',
    },
    sync_chain_pins: {
      columns:
        'space TEXT NOT NULL, version INTEGER NOT NULL, fingerprint TEXT NOT NULL, PRIMARY KEY (space, version)',
    },
  },
  indexes: `
    CREATE UNIQUE INDEX IF NOT EXISTS idx_sync_records_space_rid ON sync_records (space, rid) WHERE rid IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_sync_records_dirty ON sync_records (dirty) WHERE dirty = 1;
    CREATE INDEX IF NOT EXISTS idx_sync_records_aside ON sync_records (aside) WHERE aside = 1;
    CREATE INDEX IF NOT EXISTS idx_sync_records_row ON sync_records (local_id, kind);
    CREATE TRIGGER IF NOT EXISTS sync_evicted_return AFTER UPDATE OF deleted_at, folder_id ON notes
      WHEN NEW.deleted_at IS NULL OR ${notes.space('NEW')} <> ''
      BEGIN DELETE FROM sync_evicted WHERE note_id = NEW.id; END`,
  /** A file of another version gets the present triggers. */
  migrate(db, joined) {
    const columns = db.prepare<[], string>("SELECT name FROM pragma_table_info('notes')").pluck().all();
    const commons = COMMONS.flatMap(([table, event, noteId]) =>
      Object.entries({ common: keepCommon, sent: keepSent }).map(([ending, keep]): [string, string] => [
        `${table}_${event.toLowerCase()}_${ending}`,
        `BEFORE ${event} ON ${table} BEGIN ${keep(noteId, columns)} END`,
      ]),
    );
    const standing = db.prepare<[string], string>('SELECT sql FROM sqlite_schema WHERE name = ?').pluck();
    for (const [ending, body] of [...MARKS, ...commons]) {
      const name = `sync_mark_${ending}`;
      const wanted = `CREATE TRIGGER ${name} ${body}`;
      if (standing.get(name) !== wanted) db.exec(`DROP TRIGGER IF EXISTS ${name}; ${wanted}`);
    }
    // An earlier version leaves there what has been answered since
    db.exec(
      'DELETE FROM sync_sent WHERE name NOT IN (SELECT sent FROM sync_versions WHERE sent IS NOT NULL)',
    );
    // Once sync is on again, a note is joined over what it was. Who leaves it off for long is to find none of that
    db.exec(`
      INSERT OR IGNORE INTO sync_meta (key, value) SELECT 'offSince', CURRENT_TIMESTAMP WHERE NOT ${IS_ON};
      UPDATE sync_versions SET common = NULL WHERE common IS NOT NULL AND ${IS_LONG_OFF};
      DELETE FROM sync_sent WHERE ${IS_LONG_OFF}`);
    // An earlier version reads anew then what it remembers of each note
    db.exec("DELETE FROM sync_meta WHERE key = 'hasParts'");
    if (joined.has('sync_records.since')) db.exec('UPDATE sync_records SET since = 1 WHERE seq > 0');
    if (joined.has('sync_versions'))
      db.exec(`
        INSERT INTO sync_versions (kind, local_id, names, space) SELECT 'note', local_id, '[]', r.space FROM sync_records r
          JOIN notes n ON n.client_note_id = local_id AND r.space = ${notes.space('n')} WHERE kind = 'note' AND seq > 0`);
  },
};
