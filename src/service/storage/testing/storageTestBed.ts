import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { DatabaseManager } from '../databaseManager.ts';

/** As a later version may leave the file behind. */
export function widenAllTables(database: DatabaseManager): void {
  const tables = database.sql<string>(`
    SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite_%'`);
  for (const name of tables.pluck().all()) database.sql(`ALTER TABLE ${name} ADD COLUMN later TEXT`).run();
}

/** A new database for each test. */
export function storageTestBed() {
  const bed = { userData: '', database: {} as DatabaseManager, logger: silentLogger };
  beforeEach(() => {
    bed.userData = mkdtempSync(join(tmpdir(), 'orvane-storage-test-'));
    bed.database = new DatabaseManager(bed);
  });
  afterEach(() => {
    bed.database.cleanup();
    rmSync(bed.userData, { recursive: true, force: true });
  });
  return bed;
}
