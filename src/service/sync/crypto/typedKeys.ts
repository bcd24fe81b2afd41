// The two secrets that people read and type: the recovery key and the pairing code.
import { createHmac, randomInt, timingSafeEqual } from 'node:crypto';
import { hasCode, SyncError } from '../syncError.ts';
import { deriveKey, INFO, KEY_BYTES, malformed, open, seal, toBytes, toText } from './sealing.ts';

/** Crockford's base 32 has no I, L, O or U. */
const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';
const RECOVERY_PREFIX = 'ORVANE';
const RECOVERY_LENGTH = 52;
const PAIRING_LENGTH = 13;

const piecesOf = (text: string, length: number) => text.match(new RegExp(`.{1,${length}}`, 'g')) ?? [];
const grouped = (text: string) => piecesOf(text, 4).join('-');
const squeezed = (text: string) => text.toUpperCase().replace(/[\s-]/g, '');

/** Forgives case, blanks, hyphens and the letters that look like digits. */
export const normalizeGroup = (typed: string): string =>
  squeezed(typed).replace(/[IL]/g, '1').replace(/O/g, '0');

export function encodeRecoveryKey(key: Buffer): string {
  if (key.length !== KEY_BYTES) throw malformed('Wrong key length.');
  const bits = [...key].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const characters = piecesOf(bits, 5).map((five) => ALPHABET[Number.parseInt(five.padEnd(5, '0'), 2)]);
  return `${RECOVERY_PREFIX}-${grouped(characters.join(''))}`;
}

export function decodeRecoveryKey(typed: string): Buffer {
  const text = normalizeGroup(squeezed(typed).replace(new RegExp(`^${RECOVERY_PREFIX}`), ''));
  if (text.length !== RECOVERY_LENGTH) throw malformed('A recovery key has 52 characters after ORVANE.');
  const bits = [...text].map((character) => {
    if (!ALPHABET.includes(character)) throw malformed(`"${character}" isn't in a recovery key.`);
    return ALPHABET.indexOf(character).toString(2).padStart(5, '0');
  });
  const bytes = piecesOf(bits.join(''), 8).map((eight) => Number.parseInt(eight, 2));
  return Buffer.from(bytes.slice(0, KEY_BYTES));
}

/** The user's id binds a recovery key to one account. */
export const wrapWithRecovery = (accountKey: Buffer, recoveryKey: Buffer, userId: string): string =>
  toText(seal(deriveKey(recoveryKey, INFO.recovery, userId), accountKey, INFO.recovery));

export function unwrapWithRecovery(wrapped: string, recoveryKey: Buffer, userId: string): Buffer {
  try {
    return open(deriveKey(recoveryKey, INFO.recovery, userId), toBytes(wrapped), INFO.recovery);
  } catch (error) {
    if (!hasCode(error, 'auth_failed')) throw error;
    throw new SyncError('wrong_recovery_key', "That recovery key doesn't match this account.");
  }
}

export const generatePairingCode = (): string =>
  grouped(Array.from({ length: PAIRING_LENGTH }, () => ALPHABET[randomInt(ALPHABET.length)]).join(''));

export function normalizePairingCode(typed: string): string {
  const code = normalizeGroup(typed);
  if (code.length === PAIRING_LENGTH && [...code].every((character) => ALPHABET.includes(character)))
    return code;
  throw new SyncError('malformed_pairing_code', 'A pairing code has 13 letters and digits.');
}

/**
 * The code travels from screen to keyboard, never through the cloud. So the cloud can put neither its own public key
 * into a request nor its own account key into an approval.
 */
export interface Pairing {
  code: string;
  userId: string;
  /** Of the device that wants to join. */
  publicKey: string;
}

function prove({ code, userId, publicKey }: Pairing, label: string, wrap = ''): string {
  const key = deriveKey(Buffer.from(normalizePairingCode(code)), INFO.pairing, userId);
  return createHmac('sha256', key)
    .update(label)
    .update(toBytes(publicKey))
    .update(toBytes(wrap))
    .digest('base64url');
}

export const pairingRequestProof = (pairing: Pairing): string => prove(pairing, INFO.pairingRequest);

export const pairingApprovalProof = (pairing: Pairing, wrappedForDevice: string): string =>
  prove(pairing, INFO.pairingApproval, wrappedForDevice);

export function isSameProof(expected: string, given: unknown): boolean {
  if (typeof given !== 'string') return false;
  const [one, other] = [toBytes(expected), toBytes(given)];
  return one.length === other.length && timingSafeEqual(one, other);
}
