// What the cloud holds of an account's keys, and how a device asks for them and hands them on.
import { attempt } from '../../../shared/attempt.ts';
import { type Fields, recordsOf, textOf } from '../../../shared/looseJson.ts';
import type { ApiRequest } from '../../account/cloudRequest.ts';
import { personalCipher } from '../crypto/recordSealing.ts';
import { wrapForPublicKey } from '../crypto/sealing.ts';
import { type Pairing, pairingApprovalProof, pairingRequestProof } from '../crypto/typedKeys.ts';
import { openChange } from '../recordExchange.ts';
import { PERSONAL } from '../syncPayload.ts';
import { fetchRecord, SYNC_BASE } from '../syncRequest.ts';

export const KEYS_PATH = `${SYNC_BASE}/keys`;

export interface AccountKeys {
  /** Empty before sync is set up. */
  wrappedByRecovery: string;
  /** The approved ones. */
  devices: Fields[];
  /** Those that ask to join. */
  pending: Fields[];
}

export async function fetchAccountKeys(request: ApiRequest): Promise<AccountKeys> {
  const { wrappedByRecovery, devices, pending } = await fetchRecord(request, KEYS_PATH);
  return {
    wrappedByRecovery: textOf(wrappedByRecovery),
    devices: recordsOf(devices),
    pending: recordsOf(pending),
  };
}

export async function askToJoin(request: ApiRequest, pairing: Pairing): Promise<void> {
  const body = { publicKey: pairing.publicKey, requestProof: pairingRequestProof(pairing) };
  await request('POST', `${SYNC_BASE}/devices/request`, body);
}

export async function approve(
  request: ApiRequest,
  deviceId: string,
  pairing: Pairing,
  accountKey: Buffer,
): Promise<void> {
  const wrappedForDevice = wrapForPublicKey(accountKey, pairing.publicKey);
  const body = { wrappedForDevice, approvalProof: pairingApprovalProof(pairing, wrappedForDevice) };
  await request('POST', `${SYNC_BASE}/devices/${encodeURIComponent(deviceId)}/approve`, body);
}

/** Null for an account without records, which proves nothing either way. */
export async function opensStoredRecords(request: ApiRequest, accountKey: Buffer): Promise<boolean | null> {
  const { changes } = await fetchRecord(request, `${SYNC_BASE}/pull?since=0&limit=20`, 'changes');
  const space = { id: PERSONAL, cipher: personalCipher(accountKey) };
  const sealed = recordsOf(changes).filter(({ body }) => body);
  return sealed.length === 0
    ? null
    : sealed.some((change) => attempt(() => openChange(space, change), null) !== null);
}
