import { attempt } from '../../../shared/attempt.ts';
import type { SyncPendingDevice, SyncResult, SyncStatus } from '../../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { type Fields, textOf, textOrNull } from '../../../shared/looseJson.ts';
import { type ApiRequest, statusOf } from '../../account/cloudRequest.ts';
import {
  generateKey,
  generateKeyPair,
  type KeyPair,
  unwrapWithKeyPair,
  wrapForPublicKey,
} from '../crypto/sealing.ts';
import {
  decodeRecoveryKey,
  encodeRecoveryKey,
  generatePairingCode,
  isSameProof,
  normalizeGroup,
  normalizePairingCode,
  pairingApprovalProof,
  pairingRequestProof,
  unwrapWithRecovery,
  wrapWithRecovery,
} from '../crypto/typedKeys.ts';
import { errorInfo, hasCode, SyncError } from '../syncError.ts';
import {
  type AccountKeys,
  approve,
  askToJoin,
  fetchAccountKeys,
  KEYS_PATH,
  opensStoredRecords,
} from './accountKeys.ts';
import type { KeyRing } from './keyRing.ts';
import type { SyncKeys } from './syncKeyStore.ts';

export interface SignedIn {
  userId: string;
  deviceId: string;
  /** As his teammates know him. */
  name: string | null;
}

interface KeySetupNeeds {
  ring: KeyRing;
  request: ApiRequest;
  setStatus(patch: Partial<SyncStatus>): void;
  logger: Logger;
}

const DONE = { success: true };
const refused = (error: string): SyncResult => ({ success: false, error });

const keysOf = ({ userId, deviceId }: SignedIn, device: KeyPair, held: Partial<SyncKeys>): SyncKeys => ({
  userId,
  deviceId,
  device,
  accountKey: null,
  approvalRequestedAt: null,
  recoveryConfirmed: false,
  pendingRecoveryKey: null,
  pairingCode: null,
  ...held,
});

const pendingDeviceOf = ({ id, name, requestedAt, requestProof }: Fields): SyncPendingDevice => ({
  id: textOf(id),
  name: textOrNull(name),
  requestedAt: typeof requestedAt === 'number' ? requestedAt : textOrNull(requestedAt),
  needsUpdate: !textOf(requestProof),
});

/** How a device comes to hold the account key: as the first one, by the recovery key, or approved by another. */
export class KeySetup {
  readonly #needs: KeySetupNeeds;
  /** The cloud has no way to refuse a request, so they are only hidden. */
  readonly #ignored = new Set<string>();

  constructor(needs: KeySetupNeeds) {
    this.#needs = needs;
  }

  /** Asked again before the confirmation, it answers the same recovery key. */
  async enable(account: SignedIn): Promise<SyncResult & { recoveryKey?: string }> {
    const { ring, request, setStatus } = this.#needs;
    if (ring.keys?.pendingRecoveryKey) return { success: true, recoveryKey: ring.keys.pendingRecoveryKey };
    if (ring.accountKey) return refused('already_on');
    const [accountKey, recoveryKey, device] = [generateKey(), generateKey(), generateKeyPair()];
    const wrappedByRecovery = wrapWithRecovery(accountKey, recoveryKey, account.userId);
    const wrappedForDevice = wrapForPublicKey(accountKey, device.publicKey);
    const isFirst =
      !(await fetchAccountKeys(request)).wrappedByRecovery &&
      (await this.#putKeys({ wrappedByRecovery, wrappedForDevice, publicKey: device.publicKey }));
    setStatus({ accountHasKeys: true });
    if (!isFirst) return refused('account_has_keys');
    const pendingRecoveryKey = encodeRecoveryKey(recoveryKey);
    await ring.saveAccountKey(keysOf(account, device, { accountKey, pendingRecoveryKey }), wrappedByRecovery);
    return { success: true, recoveryKey: pendingRecoveryKey };
  }

  async confirmRecoverySaved(lastGroup: string): Promise<SyncResult> {
    const { ring } = this.#needs;
    if (!ring.keys?.pendingRecoveryKey) return refused('nothing_pending');
    if (normalizeGroup(lastGroup) !== ring.keys.pendingRecoveryKey.split('-').at(-1))
      return refused('mismatch');
    await ring.save({ ...ring.keys, recoveryConfirmed: true, pendingRecoveryKey: null });
    return DONE;
  }

  async unlockWithRecovery(account: SignedIn, typed: string): Promise<SyncResult> {
    const { ring, request } = this.#needs;
    const recoveryKey = decodeRecoveryKey(typed);
    const { wrappedByRecovery } = await fetchAccountKeys(request);
    if (!wrappedByRecovery) return refused('no_account_keys');
    const accountKey = unwrapWithRecovery(wrappedByRecovery, recoveryKey, account.userId);
    await ring.saveAccountKey(await this.#register(account, accountKey), wrappedByRecovery);
    return DONE;
  }

  async requestApproval(account: SignedIn): Promise<SyncResult & { pairingCode?: string }> {
    const { ring, request } = this.#needs;
    if (ring.accountKey) return refused('already_on');
    const device = ring.keys?.device ?? generateKeyPair();
    const pairingCode = generatePairingCode();
    await askToJoin(request, { code: pairingCode, userId: account.userId, publicKey: device.publicKey });
    await ring.save(keysOf(account, device, { pairingCode, approvalRequestedAt: Date.now() }));
    return { success: true, pairingCode };
  }

  /** The request in the cloud just goes stale. */
  async cancelApproval(): Promise<SyncResult> {
    const { ring } = this.#needs;
    if (!ring.keys || ring.keys.accountKey) return refused('nothing_pending');
    await ring.drop();
    return DONE;
  }

  /** Takes the account key once a device on which this one's code was typed has wrapped it. */
  async checkApproval(account: SignedIn): Promise<void> {
    const { ring, request, setStatus } = this.#needs;
    const { keys } = ring;
    if (!keys?.device || !keys.pairingCode || keys.accountKey) return;
    const pairing = { code: keys.pairingCode, userId: account.userId, publicKey: keys.device.publicKey };
    if (keys.deviceId !== account.deviceId) {
      await askToJoin(request, pairing);
      return ring.save({ ...keys, deviceId: account.deviceId });
    }
    const { devices, wrappedByRecovery } = await fetchAccountKeys(request);
    const approval = devices.find(
      (device) => device.publicKey === pairing.publicKey && device.wrappedForDevice,
    );
    if (!approval) return;
    const wrap = textOf(approval.wrappedForDevice);
    const isProven = isSameProof(pairingApprovalProof(pairing, wrap), approval.approvalProof);
    const accountKey = isProven ? unwrapWithKeyPair(wrap, keys.device) : null;
    if (!accountKey || (await opensStoredRecords(request, accountKey)) === false) {
      return setStatus({
        error: { code: 'approval_invalid', message: "That approval didn't come from your device." },
      });
    }
    await ring.saveAccountKey(
      keysOf(account, keys.device, { accountKey, recoveryConfirmed: true }),
      wrappedByRecovery,
    );
  }

  async listPendingDevices() {
    const { ring, request } = this.#needs;
    const { devices, pending } = await fetchAccountKeys(request);
    const ownKey = ring.keys?.device?.publicKey;
    const selfApproved = devices.some(({ publicKey }) => publicKey === ownKey);
    const others = pending.filter(
      ({ id, publicKey }) => textOf(id) && textOf(publicKey) && publicKey !== ownKey,
    );
    return {
      success: true,
      devices: others.map(pendingDeviceOf).filter(({ id }) => !this.#ignored.has(id)),
      selfApproved,
      selfPairingCode: selfApproved ? null : (ring.keys?.pairingCode ?? null),
    };
  }

  /** A public key that the cloud swapped in lacks the proof, and never gets the account key. */
  async approveDevice(
    { userId }: SignedIn,
    accountKey: Buffer,
    id: string,
    typedCode: string,
  ): Promise<SyncResult> {
    const { request } = this.#needs;
    const code = normalizePairingCode(typedCode);
    const asking = (await fetchAccountKeys(request)).pending.find((device) => device.id === id);
    const pairing = { code, userId, publicKey: textOf(asking?.publicKey) };
    if (!asking || !pairing.publicKey) return refused('not_found');
    if (!textOf(asking.requestProof)) return refused('needs_update');
    if (!isSameProof(pairingRequestProof(pairing), asking.requestProof)) {
      throw new SyncError('pairing_mismatch', "That code doesn't match this device.");
    }
    await approve(request, id, pairing, accountKey);
    return DONE;
  }

  ignoreDevice(id: string): SyncResult {
    this.#ignored.add(id);
    return DONE;
  }

  /** Whether the account has the keys again under which this device has synced. */
  async areKeysBack(): Promise<boolean> {
    const { ring, request } = this.#needs;
    const { wrappedByRecovery } = await fetchAccountKeys(request);
    return wrappedByRecovery !== '' && ring.isCurrent(wrappedByRecovery) === true;
  }

  /** Before each pass: the synced data may have been deleted and set up anew while this device was off. */
  async confirmStillCurrent(account: SignedIn, accountKey: Buffer, request: ApiRequest): Promise<void> {
    const { ring, setStatus, logger } = this.#needs;
    const keys = await fetchAccountKeys(request);
    const { wrappedByRecovery } = keys;
    const known = wrappedByRecovery ? ring.isCurrent(wrappedByRecovery) : false;
    const isCurrent =
      known ??
      (await opensStoredRecords(request, accountKey)) ??
      (ring.keys?.deviceId !== account.deviceId || this.#isListed(keys, accountKey));
    if (!isCurrent) {
      setStatus({ accountHasKeys: wrappedByRecovery !== '' });
      throw new SyncError('sync_not_set_up');
    }
    if (known === null) ring.remember(wrappedByRecovery);
    if (ring.keys?.deviceId === account.deviceId) return;
    // Each sign-in is a new device to the cloud, and could approve nobody.
    try {
      await ring.save(await this.#register(account, accountKey, request));
    } catch (error) {
      logger.warn('Registering this device again failed', errorInfo(error), 'sync');
    }
  }

  /** Whoever deletes the synced data strikes every device off the list, or hands it another key. */
  #isListed({ devices, pending }: AccountKeys, accountKey: Buffer): boolean {
    const device = this.#needs.ring.keys?.device;
    const isOwn = ({ publicKey }: Fields) => device !== undefined && publicKey === device?.publicKey;
    const approval = devices.find(isOwn);
    if (!device || !approval) return pending.some(isOwn);
    const wrap = textOf(approval.wrappedForDevice);
    return attempt(() => unwrapWithKeyPair(wrap, device).equals(accountKey), false);
  }

  /** False when another first device was faster. */
  async #putKeys(body: object): Promise<boolean> {
    try {
      await this.#needs.request('PUT', KEYS_PATH, body);
      return true;
    } catch (error) {
      if (statusOf(error) === 409 || hasCode(error, 'conflict')) return false;
      throw error;
    }
  }

  /** A device that holds the account key approves itself. Where that is refused it syncs, and keeps its code. */
  async #register(
    account: SignedIn,
    accountKey: Buffer,
    request: ApiRequest = this.#needs.request,
  ): Promise<SyncKeys> {
    const { ring } = this.#needs;
    const device = ring.keys?.device ?? generateKeyPair();
    const pairing = { code: generatePairingCode(), userId: account.userId, publicKey: device.publicKey };
    await askToJoin(request, pairing);
    const keys = keysOf(account, device, { accountKey, recoveryConfirmed: true });
    try {
      await approve(request, account.deviceId, pairing, accountKey);
      return keys;
    } catch (error) {
      if (![403, 404].includes(statusOf(error))) throw error;
      return { ...keys, pairingCode: pairing.code };
    }
  }
}
