import { createRequire } from 'node:module';
import { PRODUCT_NAME } from '../../../shared/brand.ts';

export const SERVICE = PRODUCT_NAME;
const ACCOUNT = 'nwxbcdk-rjapbf-fvx';

/** One item of the operating system's keychain. Each call fails when the keychain is missing or locked. */
export interface KeychainItem {
  read(): Promise<string | null>;
  write(value: string): Promise<void>;
}

/** The native package loads at the first use: most starts have no secret to open. */
export function keychainItem(service: string = SERVICE, account: string = ACCOUNT): KeychainItem {
  const entry = () => {
    const keyring: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring');
    return new keyring.AsyncEntry(service, account, { linux: { store: 'secret-service' } });
  };
  return {
    read: async () => entry().getPassword(),
    write: async (value) => entry().setPassword(value),
  };
}
