import { readFile, rm } from 'node:fs/promises';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { replaceFile } from './replaceFile.ts';

/** A file that only its owner may read. Writes take turns, or a slow one would undo the removal that follows it. */
export class PrivateJsonFile {
  readonly #path: string;
  readonly #writes = new SerialQueue();

  constructor(path: string) {
    this.#path = path;
  }

  /** Null when there is no such file. */
  async read(): Promise<unknown> {
    await this.idle();
    try {
      return JSON.parse(await readFile(this.#path, 'utf8'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
  }

  /** The content is made when its turn has come. Null removes the file. */
  write(makeContent: () => object | null | Promise<object | null>): Promise<void> {
    return this.#writes.run(async () => {
      const content = await makeContent();
      if (content === null) return rm(this.#path, { force: true });
      return replaceFile(this.#path, `${JSON.stringify(content, null, 2)}\n`, { mode: 0o600 });
    });
  }

  remove(): Promise<void> {
    return this.write(() => null);
  }

  idle(): Promise<void> {
    return this.#writes.idle();
  }
}
