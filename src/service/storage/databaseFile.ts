import { readdirSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { attempt } from '../../shared/attempt.ts';

const JOURNAL = '-wal';
const replacedName = (path: string, time: string): string => path.replace(/\.db$/, `-replaced-${time}.db`);
/** Each database in whose place the user has put another one. */
export function replacedDatabases(path: string): string[] {
  const folder = dirname(path);
  const [beginning = ''] = basename(replacedName(path, '.')).split('.');
  return readdirSync(folder)
    .filter((name) => name.startsWith(beginning))
    .map((name) => join(folder, name));
}

const fileAt = (path: string): number | undefined => attempt(() => statSync(path).ino, undefined);

/**
 * The file that a connection has open. Who puts a backup in its place finds the window closed, and may not know that Orvane
 * still runs: the journal of the one would then be read into the other, and spoil it.
 */
export class DatabaseFile {
  readonly #path: string;
  readonly #file: number | undefined;
  readonly #journal: number | undefined;

  constructor(path: string) {
    this.#path = path;
    this.#file = fileAt(path);
    this.#journal = fileAt(path + JOURNAL);
  }

  isReplaced(): boolean {
    const present = fileAt(this.#path);
    return present !== undefined && present !== this.#file;
  }

  /** What stood there stays beside the other file, and nothing of it goes into that one. */
  close(db: Database): void {
    if (this.isReplaced()) {
      const time = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
      attempt(() => db.prepare('VACUUM INTO ?').run(replacedName(this.#path, time)), undefined);
    }
    const isElsewhere = fileAt(this.#path) !== this.#file;
    db.close();
    if (!isElsewhere || fileAt(this.#path + JOURNAL) !== this.#journal) return;
    for (const ending of [JOURNAL, '-shm']) rmSync(this.#path + ending, { force: true });
  }

  /** With all that it ever replaced. */
  delete(): void {
    for (const ending of ['', JOURNAL, '-shm']) rmSync(this.#path + ending, { force: true });
    for (const path of replacedDatabases(this.#path)) rmSync(path, { force: true });
  }
}
