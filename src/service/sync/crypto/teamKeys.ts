import { createHash } from 'node:crypto';
import type { KeyChain } from './recordSealing.ts';
import {
  deriveKey,
  INFO,
  KEY_BYTES,
  type KeyPair,
  malformed,
  open,
  seal,
  toBytes,
  toText,
  unwrapWithKeyPair,
  wrapForPublicKey,
} from './sealing.ts';

const SAFETY_GROUPS = 12;

/** So the private half of a person's key can lie in the cloud, for all of that person's devices. */
export const sealUserPrivateKey = (accountKey: Buffer, { privateKey }: KeyPair): string =>
  toText(seal(deriveKey(accountKey, INFO.userKey), Buffer.from(privateKey), INFO.userKey));

export const openUserPrivateKey = (accountKey: Buffer, sealed: string): string =>
  open(deriveKey(accountKey, INFO.userKey), toBytes(sealed), INFO.userKey).toString();

/** The whole chain: who joins after a rotation still opens what older versions sealed. */
export const wrapFolderKeys = (chain: KeyChain, publicKey: string): string =>
  wrapForPublicKey(Buffer.concat(chain), publicKey, INFO.folderKey);

export function unwrapFolderKeys(wrapped: string, pair: KeyPair): KeyChain {
  const bytes = unwrapWithKeyPair(wrapped, pair, INFO.folderKey);
  const [first, ...later] = Array.from({ length: bytes.length / KEY_BYTES }, (_, index) =>
    bytes.subarray(index * KEY_BYTES, (index + 1) * KEY_BYTES),
  );
  if (!first || bytes.length % KEY_BYTES !== 0) throw malformed('A folder key chain is whole 32-byte keys.');
  return [first, ...later];
}

export const folderKeyFingerprint = (key: Buffer): string =>
  createHash('sha256').update(key).digest('base64url');

export const isUserKey = (publicKey: string): boolean => toBytes(publicKey).length === KEY_BYTES;

/** Two teammates see the same number exactly when each has the other's true key. */
export function safetyNumber(...publicKeys: [string, string]): string {
  if (!publicKeys.every(isUserKey)) throw malformed('A user key is 32 bytes.');
  const keys = Buffer.concat(publicKeys.map(toBytes).sort(Buffer.compare));
  const digest = createHash('sha512').update(INFO.safetyNumber).update(keys).digest();
  const groupAt = (index: number) => String(digest.readUIntBE(5 * index, 5) % 100_000).padStart(5, '0');
  return Array.from({ length: SAFETY_GROUPS }, (_, index) => groupAt(index)).join(' ');
}
