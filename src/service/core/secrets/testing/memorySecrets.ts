import { silentLogger } from '../../../../shared/logger.ts';
import { SecretCrypto } from '../secretCrypto.ts';

/** Real sealing under a keychain that lives as long as this object. */
export function memorySecrets({ hasKeychain = true } = {}): SecretCrypto {
  const read = async () => {
    if (hasKeychain) return null;
    throw new Error('There is no keychain');
  };
  return new SecretCrypto({
    userData: '',
    logger: silentLogger,
    keychain: { read, write: async () => undefined },
  });
}
