// The vectors were sealed once and never change: what lies in the cloud must open for ever.
import { gcm } from '@noble/ciphers/aes';
import { x25519 } from '@noble/curves/ed25519';
import { hkdf } from '@noble/hashes/hkdf';
import { hmac } from '@noble/hashes/hmac';
import { sha256, sha512 } from '@noble/hashes/sha2';
import canonicalize from 'canonicalize';
import { expect, it } from 'vitest';
import { canonicalJson } from '../syncPayload.ts';
import pinned from '../testing/sealedVectors.json' with { type: 'json' };
import { personalCipher, sealFolderName, sharedCipher } from './recordSealing.ts';
import { publicKeyOf, unwrapWithKeyPair, wrapForPublicKey } from './sealing.ts';
import {
  openUserPrivateKey,
  safetyNumber,
  sealUserPrivateKey,
  unwrapFolderKeys,
  wrapFolderKeys,
} from './teamKeys.ts';
import {
  decodeRecoveryKey,
  encodeRecoveryKey,
  normalizePairingCode,
  pairingApprovalProof,
  pairingRequestProof,
  unwrapWithRecovery,
  wrapWithRecovery,
} from './typedKeys.ts';

const key = (first: number) => Buffer.from(Array.from({ length: 32 }, (_, index) => first + index));
const bytes = (text: string) => Buffer.from(text, 'base64url');
const text = (raw: Uint8Array) => Buffer.from(raw).toString('base64url');

const [ACCOUNT, RECOVERY, PRIVATE] = [key(0), key(32), key(128)];
const CHAIN = [key(64), key(96)] as const;
const PAIR = { privateKey: text(PRIVATE), publicKey: pinned.publicKey };
const PAIRING = { code: '0123-4567-89AB-C', userId: 'user-1', publicKey: pinned.publicKey };
const VALUE = { kind: 'note', id: 'n1', title: 'Grüße' };

function sealAnew(): typeof pinned {
  const [personal, shared] = [personalCipher(ACCOUNT), sharedCipher(CHAIN)];
  const wrappedForDevice = wrapForPublicKey(ACCOUNT, PAIR.publicKey);
  return {
    publicKey: publicKeyOf(PAIR.privateKey) ?? '',
    rid: personal.recordId('note', 'n1'),
    record: personal.seal(pinned.rid, VALUE),
    sharedRid: shared.recordId('note', 'n1'),
    sharedRecord: shared.seal(pinned.sharedRid, VALUE),
    folderName: sealFolderName(CHAIN, 'Launch'),
    recoveryKey: encodeRecoveryKey(RECOVERY),
    wrappedByRecovery: wrapWithRecovery(ACCOUNT, RECOVERY, 'user-1'),
    wrappedForDevice,
    requestProof: pairingRequestProof(PAIRING),
    approvalProof: pairingApprovalProof(PAIRING, wrappedForDevice),
    sealedPrivateKey: sealUserPrivateKey(ACCOUNT, PAIR),
    wrappedChain: wrapFolderKeys(CHAIN, PAIR.publicKey),
    safetyNumber: safetyNumber(text(ACCOUNT), PAIR.publicKey),
  };
}

it.each([
  ['the pinned vectors', pinned],
  ['what is sealed today', sealAnew()],
])('a second library opens %s', (_, sealed) => {
  const label = (purpose: string) => Buffer.from(`orvane/sync/${purpose}/v1`);
  const derive = (secret: Uint8Array, purpose: string, salt: string | Buffer = '') =>
    hkdf(sha256, secret, Buffer.from(salt), label(purpose), 32);
  const open = (secret: Uint8Array, raw: Buffer, bound: string | Buffer) =>
    Buffer.from(gcm(secret, raw.subarray(0, 12), Buffer.from(bound)).decrypt(raw.subarray(12)));
  const openVersioned = (body: string, bound: string | Buffer) => {
    const version = bytes(body).readUInt32BE();
    return [version, `${open(derive(key(32 + 32 * version), 'records'), bytes(body).subarray(4), bound)}`];
  };
  const own = Buffer.from(x25519.getPublicKey(PRIVATE));
  const unwrap = (wrap: string, purpose: string) => {
    const sender = bytes(wrap).subarray(0, 32);
    const secret = derive(x25519.getSharedSecret(PRIVATE, sender), purpose, Buffer.concat([sender, own]));
    return open(secret, bytes(wrap).subarray(32), label(purpose));
  };
  const idUnder = (secret: Buffer) => text(hmac(sha256, derive(secret, 'ids'), 'note:n1')).slice(0, 32);
  const prove = (...parts: Buffer[]) =>
    text(hmac(sha256, derive(Buffer.from('0123456789ABC'), 'pairing', 'user-1'), Buffer.concat(parts)));
  const digest = Buffer.from(sha512(Buffer.concat([label('safety-number'), ACCOUNT, own])));
  const digits = [...(BigInt(`0x${RECOVERY.toString('hex')}`) << 4n).toString(32)];
  const typed = digits
    .map((digit) => '0123456789ABCDEFGHJKMNPQRSTVWXYZ'[Number.parseInt(digit, 32)])
    .join('');

  expect(sealed).toMatchObject({
    publicKey: text(own),
    rid: idUnder(ACCOUNT),
    sharedRid: idUnder(CHAIN[0]),
    recoveryKey: `ORVANE${typed.replace(/.{4}/g, '-$&')}`,
    requestProof: prove(label('pairing-request'), own),
    approvalProof: prove(label('pairing-approval'), own, bytes(sealed.wrappedForDevice)),
    safetyNumber: Array.from({ length: 12 }, (_, group) =>
      `0000${digest.readUIntBE(5 * group, 5)}`.slice(-5),
    ).join(' '),
  });
  expect([
    `${open(derive(ACCOUNT, 'records'), bytes(sealed.record), sealed.rid)}`,
    openVersioned(sealed.sharedRecord, sealed.sharedRid),
    openVersioned(sealed.folderName, label('folder-name')),
    open(derive(RECOVERY, 'recovery', 'user-1'), bytes(sealed.wrappedByRecovery), label('recovery')),
    unwrap(sealed.wrappedForDevice, 'device-wrap'),
    `${open(derive(ACCOUNT, 'user-key'), bytes(sealed.sealedPrivateKey), label('user-key'))}`,
    unwrap(sealed.wrappedChain, 'folder-key'),
  ]).toEqual([
    JSON.stringify(VALUE),
    [2, JSON.stringify(VALUE)],
    [1, '{"name":"Launch"}'],
    ACCOUNT,
    ACCOUNT,
    PAIR.privateKey,
    Buffer.concat(CHAIN),
  ]);
});

it('opens the pinned vectors, and reads keys as people type them', () => {
  const sloppy = pinned.recoveryKey
    .slice(7)
    .toLowerCase()
    .replaceAll('-', ' ')
    .replaceAll('0', 'o')
    .replaceAll('1', 'l');
  expect([
    personalCipher(ACCOUNT).open(pinned.rid, pinned.record),
    sharedCipher(CHAIN).open(pinned.sharedRid, pinned.sharedRecord),
    unwrapWithRecovery(pinned.wrappedByRecovery, decodeRecoveryKey(sloppy), 'user-1'),
    unwrapWithKeyPair(pinned.wrappedForDevice, PAIR),
    openUserPrivateKey(ACCOUNT, pinned.sealedPrivateKey),
    unwrapFolderKeys(pinned.wrappedChain, PAIR),
    normalizePairingCode('oi23 4567-89ab c'),
  ]).toEqual([VALUE, VALUE, ACCOUNT, ACCOUNT, PAIR.privateKey, CHAIN, '0123456789ABC']);
});

it.each<[string, () => unknown]>([
  ['auth_failed', () => personalCipher(ACCOUNT).open(pinned.sharedRid, pinned.record)],
  ['auth_failed', () => unwrapFolderKeys(pinned.wrappedForDevice, PAIR)],
  ['missing_key', () => sharedCipher([CHAIN[0]]).open(pinned.sharedRid, pinned.sharedRecord)],
  ['wrong_recovery_key', () => unwrapWithRecovery(pinned.wrappedByRecovery, RECOVERY, 'user-2')],
  ['malformed', () => decodeRecoveryKey(`${pinned.recoveryKey.slice(0, -1)}U`)],
  ['malformed_pairing_code', () => normalizePairingCode('0123-4567-89AB')],
])('refuses with %s', (code, act) => {
  expect(act).toThrow(expect.objectContaining({ code }));
});

it('writes canonical JSON as a second library does', () => {
  const value = { b: [1e21, 1e-7, null, { z: 1, 10: 2, 9: 3 }], ä: '\u0001"\n😀', a: undefined, B: false };
  expect(canonicalJson(value)).toBe(Reflect.apply(Object(canonicalize), null, [value]));
});
