/*
 * Measures how long the insights of a year take to build from a database of made meetings. One
 * temporary folder serves all looks, and each opens the database in it anew. The first look finds
 * meetings that were never read and is reported by itself, and the five after it make up the main
 * figure.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildInsightsDigest } from '../../src/service/insights/insightsDigest.ts';
import { loadSystemWords } from '../../src/service/insights/wordsToTeach.ts';
import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { makeMeetings } from '../../tests/data/makeMeetings.ts';
import type { Figure } from './figure.ts';

const STARTS = 5;

/** Each look is the first after a start: nothing but the file is kept from the one before. */
export async function insightsFigures(): Promise<Figure[]> {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const options = {
    range: 'year',
    selfEmails: [],
    dictionary: [],
    systemWords: await loadSystemWords(),
  } as const;
  async function timed(work: (database: DatabaseManager) => unknown): Promise<number> {
    const database = new DatabaseManager({ userData, logger: silentLogger });
    // The clock runs only around the work, so opening and closing the database are not counted.
    const startedAt = performance.now();
    await work(database);
    const took = performance.now() - startedAt;
    database.close();
    return took;
  }
  const look = () => timed((database) => buildInsightsDigest(database, options));
  try {
    // Fills the database through the same helper, for its opening and closing. The time it returns
    // is dropped.
    await timed(makeMeetings);
    // Has to come before the loop, because whatever it stores in the file is there for every later
    // look.
    const unread = await look();
    const values: number[] = [];
    while (values.length < STARTS) values.push(await look());
    return [
      { name: 'Insights over a year of 1,000 meetings', unit: 'ms', aim: 300, values },
      { name: '  the one time that none of them was read before', unit: 'ms', aim: 5000, values: [unread] },
    ];
  } finally {
    rmSync(userData, { recursive: true });
  }
}
