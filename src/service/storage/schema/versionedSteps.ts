import type { Database } from 'better-sqlite3';

// Steps that a file goes through once. Their SQL is frozen: it meets files as their version left them, and nothing here
// may lean on code that moves on.

const ADD_VIDEOS_FOLDER = `
  INSERT INTO folders (name, is_default, sort_order)
  SELECT 'Videos', 1, COALESCE((SELECT MAX(sort_order) + 1 FROM folders), 2)
  WHERE NOT EXISTS (SELECT 1 FROM folders WHERE name = 'Videos')`;

/** Events that recur were once stored without their title; a full sync fetches them again. */
const SYNC_MICROSOFT_CALENDARS_ANEW = `
  UPDATE microsoft_calendars SET sync_token = NULL, sync_token_expires_at = NULL`;

const HOME = "(SELECT MIN(id) FROM spaces WHERE kind = 'private')";

const MOVE_INTO_PRIVATE_SPACE = `
  DROP INDEX IF EXISTS idx_folders_space_name;
  DROP INDEX IF EXISTS idx_folders_space_legacy_name;
  DROP INDEX IF EXISTS idx_folders_space_account_name;
  UPDATE folders SET space_id = ${HOME} WHERE space_id IS NOT ${HOME};
  UPDATE notes SET space_id = ${HOME} WHERE space_id IS NOT ${HOME};
  UPDATE agent_conversations SET space_id = ${HOME} WHERE space_id <> ${HOME};
  DELETE FROM space_accounts;
  DELETE FROM spaces WHERE id <> ${HOME};
  DROP TABLE IF EXISTS pending_vector_purges`;

interface LiveFolder {
  id: number;
  space_id: number;
  name: string;
}

/** The oldest folder of a name keeps it; a later one gets the first free number behind it. */
function dedupeFolderNames(db: Database): void {
  const folders = db
    .prepare<[], LiveFolder>('SELECT id, space_id, name FROM folders WHERE deleted_at IS NULL ORDER BY id')
    .all();
  const rename = db.prepare(
    'UPDATE folders SET name = ?, is_default = 0, updated_at = CURRENT_TIMESTAMP WHERE id = ?',
  );
  const place = (folder: LiveFolder, name = folder.name) => `${folder.space_id} ${name}`;
  const reserved = new Set(folders.map((folder) => place(folder)));
  const seen = new Set<string>();
  for (const folder of folders) {
    if (seen.has(place(folder))) {
      let number = 2;
      while (reserved.has(place(folder, `${folder.name} (${number})`))) number++;
      const name = `${folder.name} (${number})`;
      reserved.add(place(folder, name));
      rename.run(name, folder.id);
    }
    seen.add(place(folder));
  }
}

function migrateToLocalOnly(db: Database): void {
  db.exec(MOVE_INTO_PRIVATE_SPACE);
  dedupeFolderNames(db);
}

const STEPS: ReadonlyArray<(db: Database) => void> = [
  (db) => db.exec(ADD_VIDEOS_FOLDER),
  (db) => db.exec(SYNC_MICROSOFT_CALENDARS_ANEW),
  migrateToLocalOnly,
];

/** A file with a higher number comes from a newer program. */
export const DATABASE_VERSION = STEPS.length;

export const versionOf = (db: Database): number => db.pragma('user_version', { simple: true }) as number;

export function runVersionedSteps(db: Database): void {
  const version = versionOf(db);
  if (version >= DATABASE_VERSION) return;
  for (const step of STEPS.slice(version)) step(db);
  db.pragma(`user_version = ${DATABASE_VERSION}`);
}
