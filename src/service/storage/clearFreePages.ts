import { existsSync } from 'node:fs';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { type DatabaseNeeds, databasePath } from './openDatabase.ts';

/**
 * What earlier versions deleted can be read in the file until it is written anew. With a year's meetings that takes seconds,
 * so it comes last in a quit, once, and leaves a file alone that the next start has open already.
 */
export function clearFreePages({ userData, logger }: DatabaseNeeds): void {
  const path = databasePath(userData);
  if (!existsSync(path)) return;
  let db: Database | undefined;
  try {
    db = new BetterSqlite(path, { timeout: 0 });
    db.pragma('locking_mode = EXCLUSIVE');
    if (!db.prepare("SELECT 1 FROM traces_of_deleted WHERE place = 'free pages'").get()) return;
    db.exec("VACUUM; DELETE FROM traces_of_deleted WHERE place = 'free pages'");
  } catch (error) {
    logger.debug('The database is not written anew yet', error, 'database');
  } finally {
    db?.close();
  }
}
