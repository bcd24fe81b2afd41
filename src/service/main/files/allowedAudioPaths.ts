import { realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { resolve, sep } from 'node:path';

async function canonical(folder: string): Promise<string> {
  return realpath(folder).catch(() => folder);
}

/** Decides which sound files a window may have read: those the user picked or dropped, and the application's own. */
export class AllowedAudioPaths {
  readonly #folders: readonly string[];
  readonly #approved = new Set<string>();

  constructor(folders: readonly string[]) {
    this.#folders = folders;
  }

  /** Done when it returns, as the window's next request already names the file. */
  approveAudioPath(path: unknown): void {
    if (typeof path !== 'string' || !path) return;
    try {
      this.#approved.add(realpathSync(resolve(path)));
    } catch {
      // It vanished, so there is nothing to approve.
    }
  }

  /** The path without links, or null when it may not be read. Fails for a file that does not exist. */
  async resolveAllowedAudioPath(path: string): Promise<string | null> {
    const target = await realpath(resolve(path));
    if (this.#approved.has(target)) return target;
    const folders = await Promise.all(this.#folders.map(canonical));
    return folders.some((folder) => target === folder || target.startsWith(folder + sep)) ? target : null;
  }
}
