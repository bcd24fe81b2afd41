import { SECRET_KEYS } from '../../../shared/config/secretSlots.ts';
import type { Logger } from '../../../shared/logger.ts';
import {
  isSecretKey,
  RETIRED_ENTERPRISE_SECRET_KEYS,
  RETIRED_ENTERPRISE_SETTING_KEYS,
  type SecretKey,
} from '../environment/persistedKeys.ts';
import type { HandedKeys } from './handedKeys.ts';
import type { SealedFiles } from './sealedFiles.ts';
import { NoEncryptionError } from './secretCrypto.ts';

const CLEANUP_KEY = 'CUSTOM_CLEANUP_API_KEY';
const LEGACY_CLEANUP_KEY = 'CUSTOM_REASONING_API_KEY';

interface SecretKeyStoreNeeds {
  /** Keys move out of it at once, so that no child process inherits them. */
  env: Record<string, string | undefined>;
  /** What the process before this one could not seal. */
  handedKeys: HandedKeys;
  sealedFiles: SealedFiles;
  logger: Logger;
  /** Writes the settings file anew, without the keys that are sealed by then. */
  rewriteSettings(): Promise<unknown>;
  removeSettingLines(keys: readonly string[]): Promise<void>;
  /** Tells the user of a failure, and calls `write` once it may have passed. */
  writeLater(failure: unknown, write: () => void): void;
}

const factsOf = (error: unknown) => {
  const { code, message } = error as NodeJS.ErrnoException;
  return { code, error: message ?? String(error) };
};

/** The user's provider keys: in memory while the service runs, sealed on disk. Only names are ever logged. */
export class SecretKeyStore {
  readonly #needs: SecretKeyStoreNeeds;
  readonly #values = new Map<SecretKey, string>();
  /** Sealed on disk, and not opened yet, as the keychain refused. */
  readonly #unopened = new Set<SecretKey>();
  /** Given, and not sealed yet: for as long as the service runs, where there is no keychain. */
  readonly #unsealed = new Set<SecretKey>();

  constructor(needs: SecretKeyStoreNeeds) {
    this.#needs = needs;
    const legacy = this.#takeVariable(LEGACY_CLEANUP_KEY);
    if (legacy) this.#values.set(CLEANUP_KEY, legacy);
    for (const key of SECRET_KEYS) {
      const inherited = this.#takeVariable(key);
      const handed = needs.handedKeys[key];
      if (handed) this.#unsealed.add(key);
      const value = handed || inherited;
      if (value) this.#values.set(key, value);
    }
  }

  get(key: SecretKey): string {
    return this.#values.get(key) ?? '';
  }

  /** The value counts at once; without a keychain it lasts until the service ends. */
  save(key: SecretKey, value: string): void {
    const { sealedFiles, logger } = this.#needs;
    this.#unopened.delete(key);
    if (value) {
      this.#values.set(key, value);
      this.#unsealed.add(key);
    } else {
      this.#values.delete(key);
      this.#unsealed.delete(key);
    }
    const written = value ? sealedFiles.save(key, value) : sealedFiles.delete(key);
    const settled = written.then(() => {
      if (this.get(key) === value) this.#unsealed.delete(key);
    });
    settled.catch((error) => {
      // That the keychain is missing stands in the log already
      if (error instanceof NoEncryptionError) return this.#leaveUnsealed(key, value);
      logger.error('Failed to persist encrypted secret', { key, ...factsOf(error) }, 'environment');
      this.#needs.writeLater(error, () => {
        if (this.get(key) === value) this.save(key, value);
      });
    });
  }

  get awaitsKeychain(): boolean {
    return this.#unopened.size > 0;
  }

  /** They end with this process, unless another one takes its place. */
  get unsealed(): HandedKeys {
    return Object.fromEntries([...this.#unsealed].map((key) => [key, this.get(key)]));
  }

  /** For a keychain that refused and is open now. */
  async catchUp(): Promise<void> {
    this.#sealAgain();
    await Promise.all([...this.#unopened].map((key) => this.#load(key)));
  }

  async init(): Promise<void> {
    if (!(await this.#needs.sealedFiles.isMigrated())) await this.#migrate();
    const names = await this.#needs.sealedFiles.names();
    await Promise.all(names.filter(isSecretKey).map((key) => this.#load(key)));
    this.#sealAgain();
    await this.#purgeRetired(names);
  }

  /** The plain keys that an older settings file may go on holding: those not sealed yet and not changed since. */
  async plainLines(file: ReadonlyMap<string, string>): Promise<Map<SecretKey, string>> {
    if (await this.#needs.sealedFiles.isMigrated()) return new Map();
    const held = (key: SecretKey) => file.get(key) || (key === CLEANUP_KEY && file.get(LEGACY_CLEANUP_KEY));
    return new Map([...this.#values].filter(([key, value]) => held(key) === value));
  }

  clear(): Promise<void> {
    for (const held of [this.#values, this.#unopened, this.#unsealed]) held.clear();
    return this.#needs.sealedFiles.deleteAll();
  }

  #takeVariable(name: string): string | undefined {
    const value = this.#needs.env[name];
    delete this.#needs.env[name];
    return value;
  }

  #sealAgain(): void {
    for (const key of this.#unsealed) this.save(key, this.get(key));
  }

  /** An older key that is still sealed on disk would come back at the next start. */
  async #leaveUnsealed(key: SecretKey, value: string): Promise<void> {
    if (this.get(key) === value) await this.#needs.sealedFiles.delete(key).catch(() => undefined);
  }

  async #load(key: SecretKey): Promise<void> {
    try {
      const value = await this.#needs.sealedFiles.load(key);
      this.#unopened.delete(key);
      this.#values.set(key, value);
    } catch (error) {
      if (error instanceof NoEncryptionError) return void this.#unopened.add(key);
      this.#unopened.delete(key);
      const facts = { key, ...factsOf(error) };
      this.#needs.logger.error('Failed to decrypt secret — user must re-enter', facts, 'environment');
    }
  }

  /** The marker comes before the plain lines go, so a stop in between loses nothing. */
  async #migrate(): Promise<void> {
    const { sealedFiles, logger, rewriteSettings } = this.#needs;
    const migrated: SecretKey[] = [];
    try {
      for (const key of SECRET_KEYS.filter((name) => this.#values.has(name))) {
        await sealedFiles.save(key, this.get(key));
        if ((await sealedFiles.load(key)) !== this.get(key)) {
          throw new Error(`round-trip verification failed for ${key}`);
        }
        migrated.push(key);
      }
    } catch (error) {
      if (error instanceof NoEncryptionError) {
        logger.info('No keychain: the given keys stay where they are', undefined, 'environment');
        return;
      }
      const facts = { ...factsOf(error), migrated };
      logger.error('Secret migration aborted — plaintext .env preserved', facts, 'environment');
      return;
    }
    await sealedFiles.markMigrated();
    if (migrated.length === 0) return;
    await rewriteSettings();
    logger.info('Migrated secrets to encrypted storage', { count: migrated.length }, 'environment');
  }

  async #purgeRetired(sealedNames: readonly string[]): Promise<void> {
    const { sealedFiles, logger, removeSettingLines } = this.#needs;
    const removed: string[] = [];
    for (const key of RETIRED_ENTERPRISE_SECRET_KEYS.filter((name) => sealedNames.includes(name))) {
      try {
        await sealedFiles.delete(key);
        removed.push(key);
      } catch (error) {
        logger.error('Failed to delete retired enterprise secret', { key, ...factsOf(error) }, 'environment');
      }
    }
    const retired = [...RETIRED_ENTERPRISE_SECRET_KEYS, ...RETIRED_ENTERPRISE_SETTING_KEYS];
    for (const key of retired) delete this.#needs.env[key];
    await removeSettingLines(retired).catch(() => undefined);
    if (removed.length > 0) {
      logger.info('Deleted retired enterprise credentials', { keys: removed }, 'environment');
    }
  }
}
