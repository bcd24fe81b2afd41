import { silentLogger } from '../../../../shared/logger.ts';
import type { KeychainItem } from '../keychain.ts';
import { SecretCrypto } from '../secretCrypto.ts';

/** Keeps its item for as long as this object lives. */
export class MemoryKeychain implements KeychainItem {
  isOpen: boolean;
  #item: string | null = null;

  constructor(isOpen = true) {
    this.isOpen = isOpen;
  }

  async read(): Promise<string | null> {
    if (!this.isOpen) throw new Error('There is no keychain');
    return this.#item;
  }

  async write(item: string): Promise<void> {
    this.#item = item;
  }
}

/** Real sealing, as at one start of the service. */
export const memorySecrets = (keychain = new MemoryKeychain()): SecretCrypto =>
  new SecretCrypto({ userData: '', logger: silentLogger, keychain });
