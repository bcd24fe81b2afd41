import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';

const SUFFIX = '.pid';

export interface PidEntry {
  name: string;
  pid: number;
}

/** Leaves a note of each running helper, so that the next start finds what a crash left behind. Never fails. */
export class SidecarPidFiles {
  readonly #folder: string;

  constructor(userData: string) {
    this.#folder = join(userData, 'sidecar-pids');
  }

  write(name: string, pid: number | undefined): void {
    if (!Number.isInteger(pid)) return;
    try {
      mkdirSync(this.#folder, { recursive: true });
      writeFileSync(this.#pathOf(name), String(pid));
    } catch {}
  }

  /** With a process id only that process's note: a successor may have left another. */
  clear(name: string, pid?: number): void {
    if (pid !== undefined && this.#read(name) !== pid) return;
    try {
      rmSync(this.#pathOf(name), { force: true });
    } catch {}
  }

  readAll(): PidEntry[] {
    return this.#names()
      .map((name) => ({ name, pid: this.#read(name) }))
      .filter(({ pid }) => Number.isInteger(pid) && pid > 0);
  }

  #pathOf(name: string): string {
    return join(this.#folder, name + SUFFIX);
  }

  #names(): string[] {
    const files = attempt(() => readdirSync(this.#folder), []);
    return files.filter((file) => file.endsWith(SUFFIX)).map((file) => file.slice(0, -SUFFIX.length));
  }

  #read(name: string): number {
    return attempt(() => Number(readFileSync(this.#pathOf(name), 'utf8').trim()), Number.NaN);
  }
}
