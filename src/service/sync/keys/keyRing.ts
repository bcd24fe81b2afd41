import { createHash } from 'node:crypto';
import type { SyncStore } from '../store/openSyncStore.ts';
import type { SyncKeyStore, SyncKeys } from './syncKeyStore.ts';

/** An account gets a new recovery wrap exactly when it gets a new key. */
const digestOf = (wrappedByRecovery: string) => createHash('sha256').update(wrappedByRecovery).digest('hex');

/** The keys that this device holds, kept in step with the books that were written under them. */
export class KeyRing {
  readonly #file: SyncKeyStore;
  readonly #store: SyncStore;
  #keys: SyncKeys | null = null;
  #isPaused = false;

  constructor(file: SyncKeyStore, store: SyncStore) {
    this.#file = file;
    this.#store = store;
  }

  get keys(): SyncKeys | null {
    return this.#keys;
  }

  /** Null until sync may run with it. */
  get accountKey(): Buffer | null {
    return this.#keys?.recoveryConfirmed && !this.#isPaused ? this.#keys.accountKey : null;
  }

  /** The account seems to have other keys, or none. One wrong answer looks the same, so these are kept, and rest. */
  get isPaused(): boolean {
    return this.#isPaused;
  }

  pause(): void {
    this.#isPaused = this.#keys !== null;
  }

  resume(): void {
    this.#isPaused = false;
  }

  /** The keys are there, and a locked keychain will open them. */
  get awaitsKeychain(): boolean {
    return this.#keys === null && this.#file.awaitsKeychain;
  }

  isAvailable(): Promise<boolean> {
    return this.#file.isAvailable();
  }

  async load(): Promise<void> {
    this.#keys = await this.#file.load();
  }

  /** For a keychain that had refused. Answers whether there is anything new. */
  async loadAgain(): Promise<boolean> {
    if (!this.awaitsKeychain) return false;
    await this.load();
    return this.#keys !== null;
  }

  /** A write that fails leaves what was held before. */
  async save(keys: SyncKeys): Promise<void> {
    await this.#file.save(keys);
    this.#keys = keys;
    this.resume();
  }

  /** Books that were kept under another account key would say that everything has been uploaded. */
  async saveAccountKey(keys: SyncKeys, wrappedByRecovery: string): Promise<void> {
    if (!this.isCurrent(wrappedByRecovery)) {
      this.#resetBooks(keys.userId);
      this.#store.records.markNotesUnsent();
      this.remember(wrappedByRecovery);
    }
    await this.save(keys);
  }

  /** Whether the books were kept under the key of this wrap. Null when they don't say, as after an erase. */
  isCurrent(wrappedByRecovery: string): boolean | null {
    const digest = this.#store.records.getMeta('accountDigest');
    return digest === null ? null : digest === digestOf(wrappedByRecovery);
  }

  remember(wrappedByRecovery: string): void {
    this.#store.records.setMeta('accountDigest', digestOf(wrappedByRecovery));
  }

  /** They are gone from memory at once. Notes stay. */
  forget(): Promise<void> {
    this.#resetBooks(this.#keys?.userId);
    return this.drop();
  }

  /** For keys under which nothing has synced. */
  drop(): Promise<void> {
    this.#keys = null;
    this.resume();
    return this.#file.clear();
  }

  idle(): Promise<void> {
    return this.#file.idle();
  }

  /** A new account key comes with a new team key. Teammates' pins stay: they say who those people are. */
  #resetBooks(userId: string | undefined): void {
    if (userId) this.#store.pins.dropKey(userId);
    this.#store.records.reset();
  }
}
