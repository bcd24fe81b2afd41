import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { replaceFile } from '../files/replaceFile.ts';
import type { SecretCrypto } from './secretCrypto.ts';

const SEALED = '.enc';
const MARKER = '.migrated';

/** One sealed file a secret, named after it, in a folder of its own. Writers take turns. */
export class SealedFiles {
  readonly #folder: string;
  readonly #crypto: SecretCrypto;
  readonly #writes = new SerialQueue();

  constructor(userData: string, crypto: SecretCrypto) {
    this.#folder = join(userData, 'secure-keys');
    this.#crypto = crypto;
  }

  /** The names that have a file. */
  async names(): Promise<string[]> {
    const files = await this.#files();
    return files.filter((file) => file.endsWith(SEALED)).map((file) => file.slice(0, -SEALED.length));
  }

  save(name: string, value: string): Promise<void> {
    return this.#writes.run(async () => replaceFile(this.#path(name), await this.#crypto.encrypt(value)));
  }

  delete(name: string): Promise<void> {
    return this.#writes.run(() => rm(this.#path(name), { force: true }));
  }

  /** Moves a value that was sealed in the older way to the present one. */
  async load(name: string): Promise<string> {
    const { value, needsReencrypt } = await this.#crypto.decrypt(await readFile(this.#path(name)));
    if (needsReencrypt) await this.save(name, value);
    return value;
  }

  /** Whether the secrets of an older settings file have all been sealed and checked. */
  async isMigrated(): Promise<boolean> {
    return (await this.#files()).includes(MARKER);
  }

  markMigrated(): Promise<void> {
    return this.#writes.run(() => replaceFile(join(this.#folder, MARKER), ''));
  }

  deleteAll(): Promise<void> {
    return this.#writes.run(() => rm(this.#folder, { recursive: true, force: true }));
  }

  /** Settles when every write so far has ended. */
  idle(): Promise<void> {
    return this.#writes.idle();
  }

  async #files(): Promise<string[]> {
    return readdir(this.#folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return [];
      throw error;
    });
  }

  #path(name: string): string {
    return join(this.#folder, name + SEALED);
  }
}
