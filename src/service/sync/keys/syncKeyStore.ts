import { join } from 'node:path';
import type { Logger } from '../../../shared/logger.ts';
import { type Fields, fieldsOf, textOf, textOrNull } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { PrivateJsonFile } from '../../core/files/privateJsonFile.ts';
import { NoEncryptionError, type SecretStore } from '../../core/secrets/secretCrypto.ts';
import type { KeyPair } from '../crypto/sealing.ts';

export const SYNC_KEYS_FILE = 'sync-keys.json';
const VERSION = 1;

export interface SyncKeys {
  userId: string;
  deviceId: string | null;
  /** Null while this device waits to be approved. */
  accountKey: Buffer | null;
  device: KeyPair | null;
  approvalRequestedAt: number | null;
  /** The person has shown that the recovery key is saved, or this device joined later. */
  recoveryConfirmed: boolean;
  /** Only until it is confirmed; from then on it exists on paper alone. */
  pendingRecoveryKey: string | null;
  pairingCode: string | null;
}

/** Keeps this device's keys between runs. Each secret is sealed, so the file alone opens nothing. */
export class SyncKeyStore {
  readonly #file: PrivateJsonFile;
  readonly #secrets: SecretStore;
  readonly #logger: Logger;
  /** The keychain refused to open what is stored. */
  awaitsKeychain = false;

  constructor({ userData, secrets, logger }: { userData: string; secrets: SecretStore; logger: Logger }) {
    this.#file = new PrivateJsonFile(join(userData, SYNC_KEYS_FILE));
    this.#secrets = secrets;
    this.#logger = logger;
  }

  isAvailable(): Promise<boolean> {
    return this.#secrets.isAvailable().catch(() => false);
  }

  /** All of the keys or none. */
  async load(): Promise<SyncKeys | null> {
    this.awaitsKeychain = false;
    try {
      const stored = fieldsOf(await this.#file.read());
      return stored.version === VERSION && typeof stored.userId === 'string'
        ? await this.#open(stored)
        : null;
    } catch (error) {
      this.awaitsKeychain = error instanceof NoEncryptionError;
      this.#logger.warn('Sync keys unreadable', { error: messageOf(error) }, 'sync');
      return null;
    }
  }

  save(keys: SyncKeys): Promise<void> {
    const seal = async (text: string | null | undefined) =>
      text ? (await this.#secrets.encrypt(text)).toString('base64') : null;
    return this.#file.write(async () => ({
      version: VERSION,
      userId: keys.userId,
      deviceId: keys.deviceId,
      accountKey: await seal(keys.accountKey?.toString('base64')),
      device: keys.device && {
        publicKey: keys.device.publicKey,
        privateKey: await seal(keys.device.privateKey),
      },
      approvalRequestedAt: keys.approvalRequestedAt,
      recoveryConfirmed: keys.recoveryConfirmed,
      pendingRecoveryKey: await seal(keys.pendingRecoveryKey),
      pairingCode: await seal(keys.pairingCode),
    }));
  }

  clear(): Promise<void> {
    return this.#file.remove();
  }

  idle(): Promise<void> {
    return this.#file.idle();
  }

  async #open(stored: Fields): Promise<SyncKeys> {
    let isStale = false;
    const open = async (sealed: unknown) => {
      if (!sealed) return null;
      const { value, needsReencrypt } = await this.#secrets.decrypt(Buffer.from(textOf(sealed), 'base64'));
      isStale ||= needsReencrypt;
      return value;
    };
    const accountKey = await open(stored.accountKey);
    const publicKey = textOf(fieldsOf(stored.device).publicKey);
    const privateKey = await open(fieldsOf(stored.device).privateKey);
    const keys: SyncKeys = {
      userId: textOf(stored.userId),
      deviceId: textOrNull(stored.deviceId),
      accountKey: accountKey === null ? null : Buffer.from(accountKey, 'base64'),
      device: publicKey && privateKey ? { publicKey, privateKey } : null,
      approvalRequestedAt: Number.isFinite(stored.approvalRequestedAt)
        ? Number(stored.approvalRequestedAt)
        : null,
      recoveryConfirmed: stored.recoveryConfirmed === true,
      pendingRecoveryKey: await open(stored.pendingRecoveryKey),
      pairingCode: await open(stored.pairingCode),
    };
    if (isStale) {
      await this.save(keys).catch((error) =>
        this.#logger.warn('Sync keys reseal failed', { error: messageOf(error) }, 'sync'),
      );
    }
    return keys;
  }
}
