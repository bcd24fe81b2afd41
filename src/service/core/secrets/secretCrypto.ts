import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { replaceFile } from '../files/replaceFile.ts';
import type { KeychainItem } from './keychain.ts';

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** The keychain may have asked for its password, and somebody has closed the question. */
const ASK_AGAIN_MS = 60_000;

/** A desktop's own sealing, for where there is no keychain. Null when this desktop offers none. */
export interface SafeStorage {
  encrypt(text: string): Promise<Buffer>;
  decrypt(blob: Uint8Array): Promise<string>;
}

interface SecretCryptoNeeds {
  userData: string;
  logger: Logger;
  keychain: KeychainItem;
  safeStorage?: SafeStorage | null;
}

interface OpenedSecret {
  value: string;
  /** It was sealed in the older way: seal it again and replace what was stored. */
  needsReencrypt: boolean;
}

function seal(text: string, key: Buffer): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), body]);
}

/** Null for a blob that this key did not seal, or that was changed since. */
function open(blob: Uint8Array, key: Buffer): string | null {
  if (blob.length <= NONCE_BYTES + TAG_BYTES) return null;
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, blob.subarray(0, NONCE_BYTES));
    decipher.setAuthTag(blob.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    return (
      decipher.update(blob.subarray(NONCE_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
    );
  } catch {
    return null;
  }
}

function decodeKey(text: string): Buffer {
  const key = Buffer.from(text, 'base64');
  if (key.length !== KEY_BYTES) throw new Error('The stored master key has the wrong length');
  return key;
}

/** This machine has no keychain, or it is locked. */
export class NoEncryptionError extends Error {
  constructor() {
    super('no encryption backend available');
  }
}

/** Seals what must not lie readable on disk, under one key that the operating system keeps. */
export class SecretCrypto {
  readonly #needs: SecretCryptoNeeds;
  readonly #safeStorage: SafeStorage | null;
  readonly #backupPath: string;
  /** Asked for at the first use and then kept: a start without secrets never raises a keychain prompt. */
  #masterKey: Promise<Buffer | null> | null = null;
  #refusedAt: number | null = null;
  readonly #listeners: Array<() => void> = [];

  constructor(needs: SecretCryptoNeeds) {
    this.#needs = needs;
    this.#safeStorage = needs.safeStorage ?? null;
    this.#backupPath = join(needs.userData, 'secure-keys', 'master-key-backup.enc');
  }

  /** Calls back when the keychain opens after it had refused. */
  onOpened(listener: () => void): void {
    this.#listeners.push(listener);
  }

  async isAvailable(): Promise<boolean> {
    return (await this.#key()) !== null || this.#safeStorage !== null;
  }

  async encrypt(text: string): Promise<Buffer> {
    const key = await this.#key();
    if (key) return seal(text, key);
    if (this.#safeStorage) return this.#safeStorage.encrypt(text);
    throw new NoEncryptionError();
  }

  async decrypt(blob: Uint8Array): Promise<OpenedSecret> {
    const key = await this.#key();
    const value = key && open(blob, key);
    if (value !== null) return { value, needsReencrypt: false };
    if (!key && !this.#safeStorage) throw new NoEncryptionError();
    if (!this.#safeStorage) throw new Error('decryption failed: no backend available');
    return { value: await this.#safeStorage.decrypt(blob), needsReencrypt: key !== null };
  }

  /** A refusal holds for a while only: whoever needs the key later has the keychain asked again. */
  #key(): Promise<Buffer | null> {
    const wasRefused = this.#refusedAt !== null;
    if (this.#refusedAt !== null && performance.now() - this.#refusedAt >= ASK_AGAIN_MS) {
      this.#masterKey = null;
      this.#refusedAt = null;
    }
    this.#masterKey ??= this.#ask(wasRefused);
    return this.#masterKey;
  }

  async #ask(wasRefused: boolean): Promise<Buffer | null> {
    try {
      const key = await this.#keyFromKeychain();
      if (wasRefused) for (const listener of this.#listeners) setImmediate(listener);
      return key;
    } catch (error) {
      const facts = { error: messageOf(error), platform: process.platform };
      this.#needs.logger.warn('Keychain unavailable, using safe storage instead', facts, 'secrets');
      const key = await this.#keyFromBackup();
      if (!key) this.#refusedAt = performance.now();
      return key;
    }
  }

  /** Makes the key when there is none. An item that cannot be read is a failure, or a new key would replace it. */
  async #keyFromKeychain(): Promise<Buffer> {
    const stored = await this.#needs.keychain.read();
    if (stored) return decodeKey(stored);
    const key = randomBytes(KEY_BYTES);
    await this.#needs.keychain.write(key.toString('base64'));
    await this.#backUp(key);
    return key;
  }

  async #backUp(key: Buffer): Promise<void> {
    if (!this.#safeStorage) return;
    try {
      const sealed = await this.#safeStorage.encrypt(key.toString('base64'));
      await replaceFile(this.#backupPath, sealed, { mode: 0o600 });
    } catch (error) {
      this.#needs.logger.warn('failed to save master key backup', { error: messageOf(error) }, 'secrets');
    }
  }

  async #keyFromBackup(): Promise<Buffer | null> {
    if (!this.#safeStorage) return null;
    try {
      const key = decodeKey(await this.#safeStorage.decrypt(await readFile(this.#backupPath)));
      this.#needs.logger.info('Master key restored from its backup', undefined, 'secrets');
      return key;
    } catch {
      return null;
    }
  }
}

/** What those need who keep sealed texts in files of their own. */
export type SecretStore = Pick<SecretCrypto, 'isAvailable' | 'encrypt' | 'decrypt' | 'onOpened'>;
