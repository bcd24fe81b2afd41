import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Remembers for a window which packs must be downloaded again. A write that fails leaves the user untold. */
export class GpuPackMigrationNotice {
  readonly #pending: string;
  /** Packs that were found missing once. It stays for good, so nobody is told of one again and again. */
  readonly #told: string;

  constructor(userData: string) {
    this.#pending = join(userData, '.gpu-pack-migration-notice');
    this.#told = join(userData, '.gpu-pack-orphan-flagged');
  }

  read(): { packs: string[] } | null {
    const packs = readPacks(this.#pending);
    return packs.length > 0 ? { packs } : null;
  }

  record(packs: readonly string[]): void {
    if (packs.length > 0) writePacks(this.#pending, [...readPacks(this.#pending), ...packs]);
  }

  recordOnce(packs: readonly string[]): void {
    const told = readPacks(this.#told);
    const news = packs.filter((pack) => !told.includes(pack));
    if (news.length === 0) return;
    this.record(news);
    writePacks(this.#told, [...told, ...news]);
  }

  clear(): void {
    try {
      rmSync(this.#pending, { force: true });
    } catch {}
  }
}

function readPacks(path: string): string[] {
  try {
    const { packs } = Object(JSON.parse(readFileSync(path, 'utf8')));
    return Array.isArray(packs) ? packs.map(String) : [];
  } catch {
    return [];
  }
}

function writePacks(path: string, packs: readonly string[]): void {
  try {
    writeFileSync(path, JSON.stringify({ packs: [...new Set(packs)], ts: new Date().toISOString() }));
  } catch {}
}
