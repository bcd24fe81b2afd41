import { closeSync, constants, ftruncateSync, openSync, readFileSync, writeSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { listOf, parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';

const RESERVED_BYTES = 1 << 20;

/**
 * Takes what the database doesn't, as on a full disk or while another program holds the database. Its room is taken from
 * the disk in good time: a full one has nothing left to give.
 */
export class ReservedFile {
  readonly #path: string;
  readonly #logger: Logger;

  constructor(path: string, logger: Logger) {
    this.#path = path;
    this.#logger = logger;
  }

  read(): readonly unknown[] {
    return listOf(parseJson(attempt(() => readFileSync(this.#path, 'utf8'), '').trimEnd()));
  }

  /** In place, as a new file would need new room. */
  write(entries: readonly unknown[]): void {
    const text = Buffer.from(entries.length > 0 ? JSON.stringify(entries) : '');
    const blanks = Buffer.alloc(Math.max(RESERVED_BYTES - text.length, 0), ' ');
    try {
      const file = openSync(this.#path, constants.O_WRONLY | constants.O_CREAT, 0o600);
      try {
        ftruncateSync(file, writeSync(file, Buffer.concat([text, blanks])));
      } finally {
        closeSync(file);
      }
    } catch (error) {
      this.#logger.warn('What could not be stored was not kept either', { error: messageOf(error) }, 'notes');
    }
  }

  async isReserved(): Promise<boolean> {
    const { size } = await stat(this.#path).catch(() => ({ size: 0 }));
    return size >= RESERVED_BYTES;
  }
}
