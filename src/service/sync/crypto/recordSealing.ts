import { createHmac } from 'node:crypto';
import { fieldsOf, textOf } from '../../../shared/looseJson.ts';
import { SyncError } from '../syncError.ts';
import { deriveKey, INFO, malformed, open, SEAL_OVERHEAD, seal, toBytes, toText } from './sealing.ts';

const VERSION_BYTES = 4;
const RECORD_ID_LENGTH = 32;

/** Every version of a shared folder's key, the first one first. */
export type KeyChain = readonly [Buffer, ...Buffer[]];

/** The keys of one space. A body is bound to its record id, so the cloud cannot swap one for another. */
export interface RecordCipher {
  /** The newest key version that it holds; 0 for the personal space, which has none. */
  readonly version: number;
  /** The same for a row on every device, and tells the cloud nothing of the row's own id. */
  recordId(kind: string, stableId: string): string;
  seal(rid: string, value: object): string;
  open(rid: string, body: string): unknown;
}

function recordIds(key: Buffer): RecordCipher['recordId'] {
  const idKey = deriveKey(key, INFO.ids);
  return (kind, stableId) =>
    createHmac('sha256', idKey).update(`${kind}:${stableId}`).digest('base64url').slice(0, RECORD_ID_LENGTH);
}

const sealJson = (key: Buffer, rid: string, value: object) =>
  seal(key, Buffer.from(JSON.stringify(value)), rid);
const openJson = (key: Buffer, rid: string, sealed: Buffer): unknown =>
  JSON.parse(open(key, sealed, rid).toString());

export function personalCipher(accountKey: Buffer): RecordCipher {
  const encKey = deriveKey(accountKey, INFO.records);
  return {
    version: 0,
    recordId: recordIds(accountKey),
    seal: (rid, value) => toText(sealJson(encKey, rid, value)),
    open: (rid, body) => openJson(encKey, rid, toBytes(body)),
  };
}

/** The key version that sealed a body of a shared space. */
export function versionOf(body: string): number {
  const bytes = toBytes(body);
  if (bytes.length < VERSION_BYTES + SEAL_OVERHEAD) throw malformed('The sealed data is too short.');
  return bytes.readUInt32BE();
}

/** Seals with the newest version. Ids come from the first, so a record keeps its id when the key is rotated. */
export function sharedCipher(chain: KeyChain): RecordCipher {
  const encKeys = chain.map((key) => deriveKey(key, INFO.records));
  const keyOf = (version: number): Buffer => {
    const key = encKeys[version - 1];
    if (!key) throw new SyncError('missing_key', `No key for version ${version}.`);
    return key;
  };
  const head = Buffer.alloc(VERSION_BYTES);
  head.writeUInt32BE(chain.length);
  return {
    version: chain.length,
    recordId: recordIds(chain[0]),
    seal: (rid, value) => toText(Buffer.concat([head, sealJson(keyOf(chain.length), rid, value)])),
    open: (rid, body) => openJson(keyOf(versionOf(body)), rid, toBytes(body).subarray(VERSION_BYTES)),
  };
}

/** Always under the first version, which every member holds. */
export const sealFolderName = ([first]: KeyChain, name: string): string =>
  sharedCipher([first]).seal(INFO.folderName, { name });

export const openFolderName = ([first]: KeyChain, sealed: string): string =>
  textOf(fieldsOf(sharedCipher([first]).open(INFO.folderName, sealed)).name);
