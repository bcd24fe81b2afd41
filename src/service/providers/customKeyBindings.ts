import { readFileSync } from 'node:fs';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { SECRET_SLOTS, type SecretSlot } from '../../shared/config/secretSlots.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { replaceFile } from '../core/files/replaceFile.ts';
import { ProviderProxyError } from './providerProxyError.ts';

/** The key of a custom endpoint belongs to the first server that it was used with, until it is entered again. */
export class CustomKeyBindings {
  readonly #file: string;
  readonly #logger: Logger;
  readonly #writes = new SerialQueue();
  #loaded: Map<SecretSlot, string> | undefined;

  constructor(file: string, logger: Logger) {
    this.#file = file;
    this.#logger = logger;
  }

  get(slot: SecretSlot): string | null {
    return this.#origins.get(slot) ?? null;
  }

  /** Null unbinds the slot. */
  set(slot: SecretSlot, origin: string | null): void {
    if (this.get(slot) === origin) return;
    if (origin) this.#origins.set(slot, origin);
    else this.#origins.delete(slot);
    this.#writes
      .run(() => replaceFile(this.#file, JSON.stringify(Object.fromEntries(this.#origins))))
      .catch((error) =>
        this.#logger.warn('Failed to persist custom key bindings', { error: messageOf(error) }),
      );
  }

  authorize(slot: SecretSlot, origin: string): void {
    const bound = this.get(slot) ?? origin;
    if (bound !== origin) {
      throw new ProviderProxyError(
        'CUSTOM_KEY_ENDPOINT_MISMATCH',
        `The saved API key for this custom endpoint was entered for ${bound}. Enter the key again to use it with ${origin}.`,
      );
    }
    this.set(slot, origin);
  }

  /** Settles when every change is on disk. */
  idle(): Promise<void> {
    return this.#writes.idle();
  }

  get #origins(): Map<SecretSlot, string> {
    this.#loaded ??= this.#read();
    return this.#loaded;
  }

  #read(): Map<SecretSlot, string> {
    try {
      const stored = Object(JSON.parse(readFileSync(this.#file, 'utf8')));
      const bound = SECRET_SLOTS.filter(({ base, custom }) => custom && typeof stored[base] === 'string');
      return new Map(bound.map(({ base }) => [base, stored[base]]));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
        this.#logger.warn('Failed to read custom key bindings', { error: messageOf(error) });
      }
      return new Map();
    }
  }
}
