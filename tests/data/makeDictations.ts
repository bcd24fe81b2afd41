/*
 * Bulk-fills the dictation history with generated texts, oldest first and evenly spaced. By
 * default that is 100,000 texts ten minutes apart, so the oldest lies almost two years back and
 * the newest ten minutes.
 */
import type { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { madeText, numbers } from './madeText.ts';

const TEN_MINUTES = 600_000;

/** Fills the history with what years of use leave there. */
export function makeDictations(database: DatabaseManager, count = 100_000, apart = TEN_MINUTES): void {
  const random = numbers(count);
  const now = Date.now();
  database.operation('Could not make dictations', () => {
    for (let age = count; age > 0; age--) {
      const analyticsOccurredAt = new Date(now - age * apart).toISOString();
      database.history.saveTranscription(madeText(random, 200), null, { analyticsOccurredAt });
    }
  });
}
