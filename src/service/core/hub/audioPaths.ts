import { realpathSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';

/**
 * Which audio files a window may name: those in the application's own folders, and each one that the user picked or
 * dropped. Paths are compared with all links followed, so a link out of an allowed folder leads nowhere.
 */
export class AudioPaths {
  readonly #allowedDirs: readonly string[];
  readonly #approved = new Set<string>();

  constructor(allowedDirs: readonly string[]) {
    this.#allowedDirs = allowedDirs;
  }

  /** Holds until the program ends. What is no readable file is ignored. */
  approveAudioPath(path: unknown): void {
    if (typeof path !== 'string' || path === '') return;
    try {
      this.#approved.add(realpathSync(resolve(path)));
    } catch {
      // It vanished since the user chose it, so there is nothing to approve.
    }
  }

  /** The path to read the file by; null when it is not allowed. Throws when there is no such file. */
  resolveAllowedAudioPath(path: string): string | null {
    const file = realpathSync(resolve(path));
    const isBelow = (dir: string) => file === dir || file.startsWith(dir + sep);
    return this.#approved.has(file) || this.getCanonicalAllowedAudioDirs().some(isBelow) ? file : null;
  }

  getCanonicalAllowedAudioDirs(): string[] {
    return this.#allowedDirs.map((dir) => attempt(() => realpathSync(dir), dir));
  }
}
