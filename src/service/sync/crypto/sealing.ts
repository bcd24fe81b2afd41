// Sealed records stay in the cloud, so no byte layout in this folder may ever change: a new format takes new labels.
import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  type KeyObject,
  randomBytes,
} from 'node:crypto';
import { SyncError } from '../syncError.ts';

export const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/**
 * 28 bytes, which is also the length of a sealed empty text and so the least that can be opened.
 */
export const SEAL_OVERHEAD = NONCE_BYTES + TAG_BYTES;

/**
 * These serve as the info of deriveKey, so that one secret yields unrelated keys for different
 * uses, and in places as the text a seal is bound to. Sealing and opening must name the same
 * label.
 */
export const INFO = {
  recovery: 'orvane/sync/recovery/v1',
  deviceWrap: 'orvane/sync/device-wrap/v1',
  records: 'orvane/sync/records/v1',
  ids: 'orvane/sync/ids/v1',
  userKey: 'orvane/sync/user-key/v1',
  folderKey: 'orvane/sync/folder-key/v1',
  folderName: 'orvane/sync/folder-name/v1',
  pairing: 'orvane/sync/pairing/v1',
  pairingRequest: 'orvane/sync/pairing-request/v1',
  pairingApproval: 'orvane/sync/pairing-approval/v1',
  safetyNumber: 'orvane/sync/safety-number/v1',
} as const;
type Purpose = (typeof INFO)[keyof typeof INFO];

/** X25519; both halves are their 32 raw bytes, as text. */
export interface KeyPair {
  publicKey: string;
  privateKey: string;
}

export const toText = (bytes: Buffer): string => bytes.toString('base64url');
/**
 * Node's decoder doesn't throw on characters outside the alphabet, so a length check or open has
 * to catch damaged text.
 */
export const toBytes = (text: string): Buffer => Buffer.from(text, 'base64url');
export const malformed = (message: string): SyncError => new SyncError('malformed', message);

/** An account key, a recovery key or one version of a folder's key. */
export const generateKey = (): Buffer => randomBytes(KEY_BYTES);

export const deriveKey = (secret: Buffer, purpose: Purpose, salt: string | Buffer = ''): Buffer =>
  Buffer.from(hkdfSync('sha256', secret, salt, purpose, KEY_BYTES));

/** Nonce, ciphertext, tag. It opens only where it is `boundTo` the same text. */
export function seal(key: Buffer, plain: Buffer, boundTo: string): Buffer {
  // Fresh for each call, because GCM loses its protection once a key meets the same nonce twice.
  // The same text therefore seals to different bytes each time.
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(Buffer.from(boundTo));
  // The tag exists only after final(), and the array is evaluated from left to right, so this
  // order matters.
  return Buffer.concat([nonce, cipher.update(plain), cipher.final(), cipher.getAuthTag()]);
}

export function open(key: Buffer, sealed: Buffer, boundTo: string): Buffer {
  if (sealed.length < SEAL_OVERHEAD) throw malformed('The sealed data is too short.');
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, NONCE_BYTES));
    decipher.setAAD(Buffer.from(boundTo)).setAuthTag(sealed.subarray(-TAG_BYTES));
    // final() checks the tag and throws on a mismatch, so nothing that update() returned gets out
    // unproved. A wrong key, another boundTo and changed bytes all end alike in auth_failed.
    return Buffer.concat([decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()]);
  } catch {
    throw new SyncError('auth_failed', "The data doesn't open with this key.");
  }
}

/** What RFC 8410 puts before a raw private key. */
const PKCS8_HEAD = Buffer.from('302e020100300506032b656e04220420', 'hex');

const privateObject = (key: string): KeyObject =>
  createPrivateKey({ key: Buffer.concat([PKCS8_HEAD, toBytes(key)]), format: 'der', type: 'pkcs8' });

/**
 * The two sides reach the same secret from opposite halves: the one-time private key with the
 * recipient's public one, or the recipient's private key with the sender's public one.
 */
function sharedSecret(privateKey: string, otherPublicKey: Buffer): Buffer {
  const key = { kty: 'OKP', crv: 'X25519', x: toText(otherPublicKey) };
  return diffieHellman({
    privateKey: privateObject(privateKey),
    publicKey: createPublicKey({ key, format: 'jwk' }),
  });
}

/** Null for what is no private key. */
export function publicKeyOf(privateKey: string): string | null {
  if (toBytes(privateKey).length !== KEY_BYTES) return null;
  const described = createPublicKey(privateObject(privateKey)).export({ format: 'der', type: 'spki' });
  return toText(described.subarray(-KEY_BYTES));
}

export function generateKeyPair(): KeyPair {
  const privateKey = toText(generateKey());
  return { publicKey: publicKeyOf(privateKey) ?? '', privateKey };
}

/** A public key used for this one wrap, then the sealed secret. */
export function wrapForPublicKey(
  secret: Buffer,
  publicKey: string,
  purpose: Purpose = INFO.deviceWrap,
): string {
  const once = generateKeyPair();
  const [sender, recipient] = [toBytes(once.publicKey), toBytes(publicKey)];
  // Both public keys go into the salt, sender first, and unwrapWithKeyPair has to repeat that
  // order. A 32-byte secret becomes 32 + 28 + 32 = 92 bytes before it is turned into text.
  const key = deriveKey(
    sharedSecret(once.privateKey, recipient),
    purpose,
    Buffer.concat([sender, recipient]),
  );
  return toText(Buffer.concat([sender, seal(key, secret, purpose)]));
}

export function unwrapWithKeyPair(
  wrapped: string,
  pair: KeyPair,
  purpose: Purpose = INFO.deviceWrap,
): Buffer {
  const bytes = toBytes(wrapped);
  if (bytes.length < KEY_BYTES + SEAL_OVERHEAD) throw malformed('The wrapped key is too short.');
  const sender = bytes.subarray(0, KEY_BYTES);
  // The pair's public half must belong to its private half; otherwise the salt differs and open
  // answers auth_failed.
  const salt = Buffer.concat([sender, toBytes(pair.publicKey)]);
  return open(
    deriveKey(sharedSecret(pair.privateKey, sender), purpose, salt),
    bytes.subarray(KEY_BYTES),
    purpose,
  );
}
