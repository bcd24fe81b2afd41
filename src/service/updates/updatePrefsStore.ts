import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { attempt } from '../../shared/attempt.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { replaceFile } from '../core/files/replaceFile.ts';

const FILE_NAME = 'updates.json';
const FILE_VERSION = 1;

/** Keeps whether updates install themselves. They do until the user turns it off. */
export class UpdatePrefsStore {
  readonly #path: string;
  readonly #logger: Logger;
  readonly #writes = new SerialQueue();
  #autoInstall: boolean;

  constructor({ userData, logger }: { userData: string; logger: Logger }) {
    this.#path = join(userData, FILE_NAME);
    this.#logger = logger;
    this.#autoInstall = attempt(
      () => JSON.parse(readFileSync(this.#path, 'utf8')).autoInstall !== false,
      true,
    );
  }

  get autoInstall(): boolean {
    return this.#autoInstall;
  }

  /** Settles when the choice is on disk. One that cannot be written holds until the application ends. */
  async setAutoInstall(autoInstall: boolean): Promise<void> {
    if (autoInstall === this.#autoInstall) return;
    this.#autoInstall = autoInstall;
    const content = JSON.stringify({ version: FILE_VERSION, autoInstall }, null, 2);
    try {
      await this.#writes.run(() => replaceFile(this.#path, content, { mode: 0o600 }));
    } catch (error) {
      this.#logger.warn(
        'The choice of updates will be forgotten at the next start',
        { error: messageOf(error) },
        'updater',
      );
    }
  }
}
