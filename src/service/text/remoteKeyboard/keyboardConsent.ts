import { readFile } from 'node:fs/promises';
import type { Logger } from '../../../shared/logger.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';

interface Kept {
  /** The desktop hands out another one each time. */
  token?: string;
  refusedAt?: number;
}

/** A user who has said no is not asked again with his next sentence. The settings ask him whenever he likes. */
const REFUSAL_MS = 24 * 60 * 60 * 1000;

/** What the user has answered the desktop, from one start of the program to the next. */
export class KeyboardConsent {
  readonly #file: string;
  readonly #logger: Pick<Logger, 'warn'>;

  constructor(file: string, logger: Pick<Logger, 'warn'>) {
    this.#file = file;
    this.#logger = logger;
  }

  async token(): Promise<string | null> {
    return (await this.#read()).token ?? null;
  }

  async isRefused(): Promise<boolean> {
    const { refusedAt } = await this.#read();
    return refusedAt !== undefined && Math.abs(Date.now() - refusedAt) < REFUSAL_MS;
  }

  async keep(answer: Kept): Promise<void> {
    await replaceFile(this.#file, JSON.stringify(answer), { mode: 0o600 }).catch((error) => {
      const details = { error: String(error) };
      this.#logger.warn("The user's answer about the keyboard could not be kept", details, 'clipboard');
    });
  }

  async #read(): Promise<Kept> {
    try {
      const { token, refusedAt } = Object(JSON.parse(await readFile(this.#file, 'utf8')));
      return {
        ...(typeof token === 'string' && { token }),
        ...(typeof refusedAt === 'number' && { refusedAt }),
      };
    } catch {
      return {};
    }
  }
}
