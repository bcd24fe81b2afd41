/*
 * Exercises sealing and opening with an in-memory keychain, a refusing one and a fake safe storage
 * that merely prefixes the text. A restart is played by building a second `SecretCrypto` over the
 * same keychain object or the same `userData`, because each instance caches its master key.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { KeychainItem } from './keychain.ts';
import { type SafeStorage, SecretCrypto } from './secretCrypto.ts';

let userData: string;
// A fresh folder for each test keeps one test's key backup from answering another's refused
// keychain.
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-crypto-'));
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

function memoryKeychain(item: string | null = null): KeychainItem & { item: string | null } {
  const keychain = {
    item,
    read: async () => keychain.item,
    write: async (value: string) => {
      keychain.item = value;
    },
  };
  return keychain;
}
const refused: KeychainItem = {
  read: async () => Promise.reject(new Error('refused')),
  write: vi.fn(async () => undefined),
};
const safeStorage: SafeStorage = {
  encrypt: async (text) => Buffer.from(`safe:${text}`),
  decrypt: async (blob) => {
    const text = Buffer.from(blob).toString();
    if (!text.startsWith('safe:')) throw new Error('not sealed here');
    return text.slice('safe:'.length);
  },
};

const start = (keychain: KeychainItem, storage: SafeStorage | null = null) =>
  new SecretCrypto({ userData, logger: silentLogger, keychain, safeStorage: storage });

it('seals a text differently each time and opens it after a restart', async () => {
  const keychain = memoryKeychain('');
  const crypto = start(keychain);
  const [first, second] = [await crypto.encrypt('Grüße'), await crypto.encrypt('Grüße')];
  expect(first.equals(second)).toBe(false);
  expect(await start(keychain).decrypt(first)).toEqual({ value: 'Grüße', needsReencrypt: false });

  // Flips one bit in the last byte, which is ciphertext behind the 12-byte nonce and 16-byte tag.
  // Authentication then fails, and no safe storage is left to try.
  first[first.length - 1] = (first.at(-1) ?? 0) ^ 1;
  await expect(start(keychain).decrypt(first)).rejects.toThrow('no backend available');
});

it('opens what safe storage sealed before there was a keychain, and asks to seal it anew', async () => {
  // With no key and no backup, safe storage seals the text itself. The 8-byte result is too short
  // for `open`, so the later instance, which has a key, turns to safe storage.
  const blob = await start(refused, safeStorage).encrypt('old');
  const crypto = start(memoryKeychain(), safeStorage);
  expect(await crypto.decrypt(blob)).toEqual({ value: 'old', needsReencrypt: true });
  expect(await crypto.decrypt(await crypto.encrypt('old'))).toEqual({ value: 'old', needsReencrypt: false });
});

it('falls back to the copy of its key when the keychain refuses, and never makes a new one then', async () => {
  // Making the key also writes its backup, sealed by safe storage, into `userData`, where the next
  // instance finds it.
  const blob = await start(memoryKeychain(), safeStorage).encrypt('kept');
  expect(await start(refused, safeStorage).decrypt(blob)).toEqual({ value: 'kept', needsReencrypt: false });
  expect(refused.write).not.toHaveBeenCalled();
});

it('says so when nothing can seal', async () => {
  // Decodes to fewer than 32 bytes, which counts as a refusal rather than as a missing key.
  const crypto = start(memoryKeychain('too short'));
  expect(await crypto.isAvailable()).toBe(false);
  await expect(crypto.encrypt('x')).rejects.toThrow('no encryption backend available');
});
