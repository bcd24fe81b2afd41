import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { codedError, detailsOf } from '../../shared/codedError.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { translate } from '../core/i18nMain.ts';
import { initDatabase } from './schema/initDatabase.ts';
import { DATABASE_VERSION, versionOf } from './schema/versionedSteps.ts';

export interface DatabaseNeeds {
  userData: string;
  logger: Logger;
}

export const databasePath = (userData: string): string =>
  join(userData, process.env.NODE_ENV === 'development' ? 'transcriptions-dev.db' : 'transcriptions.db');

/** The quit before this start may still write the file anew. */
const OPENING_MS = 5000;

/** What a user can do about a database that does not open, by the first code that fits. */
const REMEDIES: ReadonlyArray<readonly [RegExp, string]> = [
  [/BUSY|LOCKED/, 'startup.reasons.databaseBusy'],
  [/FULL|ENOSPC/, 'startup.reasons.diskFull'],
  [/NOTADB|CORRUPT/, 'startup.reasons.databaseDamaged'],
  [/READONLY|CANTOPEN|PERM|AUTH/, 'startup.reasons.databaseReadOnly'],
];

function readableError(error: unknown, path: string): Error {
  const { code = '', messageKey = REMEDIES.find(([codes]) => codes.test(code))?.[1] } = detailsOf(error);
  return codedError(`${messageKey ? translate(messageKey) : messageOf(error)}\n${path}`, { messageKey });
}

function refuseNewerFile(db: Database): void {
  if (versionOf(db) <= DATABASE_VERSION) return;
  throw codedError('The database is newer', { messageKey: 'startup.reasons.databaseNewer' });
}

/** Opens the database, or makes it, and brings it up to date. What cannot be opened stays as it is. */
export function openDatabase({ userData, logger }: DatabaseNeeds): Database {
  const path = databasePath(userData);
  let db: Database | undefined;
  try {
    mkdirSync(userData, { recursive: true });
    db = new BetterSqlite(path, { timeout: OPENING_MS });
    refuseNewerFile(db);
    db.pragma('journal_mode = WAL');
    // A power cut takes nothing that a window was told is stored.
    db.pragma('synchronous = FULL');
    db.pragma('foreign_keys = ON');
    // What is deleted for good can't be read in the file either.
    db.pragma('secure_delete = ON');
    initDatabase(db, logger);
    db.pragma('busy_timeout = 1000');
    return db;
  } catch (error) {
    db?.close();
    logger.error('Database initialization failed', error);
    throw readableError(error, path);
  }
}
