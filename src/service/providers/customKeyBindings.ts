import { readFileSync } from 'node:fs';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { SECRET_SLOTS, type SecretSlot } from '../../shared/config/secretSlots.ts';
import { ensureHttpsScheme, hostOf, isSecureHttpEndpoint, parseUrl } from '../../shared/config/urlUtils.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { replaceFile } from '../core/files/replaceFile.ts';

/** The key of a custom endpoint goes only to the host that it was entered for, by any scheme, port and path. */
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

  hosts(): Partial<Record<SecretSlot, string>> {
    return Object.fromEntries([...this.#origins].map(([slot, origin]) => [slot, hostOf(origin)]));
  }

  /** Without an address the key will belong to the first server that it is sent to. */
  set(slot: SecretSlot, address: string | null = null): void {
    const origin = parseUrl(ensureHttpsScheme(address ?? ''))?.origin ?? null;
    if (this.get(slot) === origin) return;
    if (origin) this.#origins.set(slot, origin);
    else this.#origins.delete(slot);
    this.#writes
      .run(() => replaceFile(this.#file, JSON.stringify(Object.fromEntries(this.#origins))))
      .catch((error) =>
        this.#logger.warn('Failed to persist custom key bindings', { error: messageOf(error) }),
      );
  }

  admits(slot: SecretSlot, address: string): boolean {
    const bound = this.get(slot);
    if (bound === null) this.set(slot, address);
    return bound === null || (hostOf(bound) === hostOf(address) && isSecureHttpEndpoint(address));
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
