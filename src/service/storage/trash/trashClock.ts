import { randomUUID } from 'node:crypto';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { Store } from '../store.ts';

const DAY = 86_400_000;
/** A virtual machine that is paused over a weekend looks like a clock that was set, too. */
const JUMP = 7 * DAY;
const STAMP_FILE = 'last-start';

interface LastUse {
  /** In epoch milliseconds, like all times here. */
  at: number;
  /** The clock has gone back since, and is right again from this time on. */
  right_from: number | null;
  stamp: string;
}

/** It moves only when somebody sets the clock: it counts while the computer sleeps, too. */
const computerStarted = (): number => Date.now() - uptime() * 1000;

/** A copy of the file may hold the same, but is younger. */
const stampIn = (path: string): string =>
  attempt(() => `${readFileSync(path, 'utf8')} ${Math.floor(statSync(path).ctimeMs / 1000)}`, '');

/**
 * Counts the days of the notes in Recently deleted. They begin anew where no clock can have counted them: in a database that
 * was put back, and once a clock has been wrong.
 */
export class TrashClock {
  readonly #database: Store;
  readonly #stampFile: string;
  #computerStarted = computerStarted();

  constructor({ database, userData }: { database: Store; userData: string }) {
    this.#database = database;
    this.#stampFile = join(userData, STAMP_FILE);
  }

  /** Answers up to when notes may have had their time: a clock that is wrong at a start may be set right within the hour. */
  start(): number {
    const last = this.#lastUse();
    const isPutBack = last !== undefined && last.stamp !== stampIn(this.#stampFile);
    attempt(() => writeFileSync(this.#stampFile, randomUUID()), undefined);
    this.#use({ at: 0, right_from: null, ...last, stamp: stampIn(this.#stampFile) }, isPutBack);
    return Math.min(Date.now(), last?.at ?? Number.POSITIVE_INFINITY);
  }

  /** To be called again and again while the application runs. */
  goOn(): number {
    const before = this.#computerStarted;
    this.#computerStarted = computerStarted();
    const last = this.#lastUse();
    if (last) this.#use(last, Math.abs(this.#computerStarted - before) > JUMP);
    return Date.now();
  }

  #lastUse(): LastUse | undefined {
    return this.#database.sql<LastUse>('SELECT at, right_from, stamp FROM last_use').get();
  }

  #use({ at, right_from, stamp }: LastUse, isUncounted: boolean): void {
    const now = Date.now();
    const hasGoneBack = now < at - DAY;
    const isRightAgain = right_from !== null && now >= right_from;
    const wrongUntil = isRightAgain ? null : right_from;
    this.#database.quietOperation('Error counting the days of deleted notes', () => {
      if (isUncounted || hasGoneBack || isRightAgain)
        this.#database
          .sql("UPDATE notes SET deleted_at = datetime(? / 1000, 'unixepoch') WHERE deleted_at IS NOT NULL")
          .run(now);
      this.#database
        .sql('INSERT OR REPLACE INTO last_use (id, at, right_from, stamp) VALUES (1, ?, ?, ?)')
        .run(now, hasGoneBack ? Math.max(at, right_from ?? 0) : wrongUntil, stamp);
    });
  }
}
