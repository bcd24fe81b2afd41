import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { DatabaseManager } from '../databaseManager.ts';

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
