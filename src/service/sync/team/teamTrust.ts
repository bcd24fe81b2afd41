import { attempt } from '../../../shared/attempt.ts';
import type { SyncResult, SyncSharedStatus, SyncTeamKey } from '../../../shared/bridge/accountRecords.ts';
import { fieldsOf, recordsOf, textOf } from '../../../shared/looseJson.ts';
import type { ApiRequest } from '../../account/cloudRequest.ts';
import type { KeyChain } from '../crypto/recordSealing.ts';
import { generateKeyPair, type KeyPair, publicKeyOf } from '../crypto/sealing.ts';
import {
  isUserKey,
  openUserPrivateKey,
  safetyNumber,
  sealUserPrivateKey,
  wrapFolderKeys,
} from '../crypto/teamKeys.ts';
import type { KeyPins } from '../store/keyPins.ts';
import { SyncError } from '../syncError.ts';
import { fetchRecord, SYNC_BASE } from '../syncRequest.ts';

const USER_KEY_PATH = `${SYNC_BASE}/user-key`;

export interface Person {
  userId: string;
  /** As his teammates know him. */
  name: string | null;
  accountKey: Buffer;
}

export interface Teammate {
  userId: string;
  name: string | null;
  publicKey: string;
}

const digitsOf = (text: string) => text.replace(/\D/g, '');

/** This person's key pair for shared folders, and which keys of teammates may be given a folder's key. */
export class TeamTrust {
  readonly #request: ApiRequest;
  readonly #pins: KeyPins;
  /** Teammates whose listed key is not the pinned one, by user id. */
  readonly #changed = new Map<string, Teammate>();
  #userKey: KeyPair | null = null;

  constructor(request: ApiRequest, pins: KeyPins) {
    this.#request = request;
    this.#pins = pins;
  }

  /** The cloud cannot forge this pair. It could hand back an old one or deny it, and folder keys would go astray. */
  async ensureUserKey(person: Person): Promise<KeyPair> {
    if (this.#userKey) return this.#userKey;
    const pair = (await this.#fetchUserKey(person)) ?? (await this.#makeUserKey(person));
    if (!this.#holdsPin(person.userId, pair.publicKey)) {
      throw new SyncError('user_key_changed', "Your team key on the server isn't the one this device knows.");
    }
    this.#userKey = pair;
    return pair;
  }

  /** Those who have a key. */
  async fetchTeammates(person: Pick<Person, 'userId'>): Promise<Teammate[]> {
    const { team } = await fetchRecord(this.#request, '/v1/team');
    return recordsOf(fieldsOf(team).members)
      .map(({ userId, name, email, publicKey }) => ({
        userId: textOf(userId),
        name: textOf(name).trim() || textOf(email).trim() || null,
        publicKey: textOf(publicKey),
      }))
      .filter(({ userId, publicKey }) => userId && userId !== person.userId && isUserKey(publicKey));
  }

  /** Nothing is wrapped for a key that has changed, nor for one that is none: the others must get theirs. */
  wrapFor(teammates: readonly Teammate[], chain: KeyChain): Array<{ userId: string; wrappedKey: string }> {
    return teammates.flatMap((teammate) => {
      const { userId, publicKey } = teammate;
      const wrappedKey = attempt(() => wrapFolderKeys(chain, publicKey), null);
      if (wrappedKey === null) return [];
      if (!this.#holdsPin(userId, publicKey)) {
        this.#changed.set(userId, teammate);
        return [];
      }
      this.#changed.delete(userId);
      return { userId, wrappedKey };
    });
  }

  keyChanges(): NonNullable<SyncSharedStatus['keyChanges']> {
    const own = this.#userKey?.publicKey;
    if (!own) return [];
    return [...this.#changed.values()].map(({ userId, name, publicKey }) => ({
      userId,
      name,
      safetyNumber: safetyNumber(own, publicKey),
    }));
  }

  /** Takes the number that was compared, so a key that changed once more is never trusted unseen. */
  trust(userId: string, compared: string): SyncResult {
    const teammate = this.#changed.get(userId);
    if (!teammate || !this.#userKey) return { success: false, error: 'not_found' };
    if (digitsOf(compared) !== digitsOf(safetyNumber(this.#userKey.publicKey, teammate.publicKey))) {
      return { success: false, error: 'safety_number_changed' };
    }
    this.#pins.pinKey(userId, teammate.publicKey);
    this.#changed.delete(userId);
    return { success: true };
  }

  /** Looking at a key pins nothing. */
  async teamKeys(person: Person): Promise<SyncTeamKey[]> {
    const own = await this.ensureUserKey(person);
    return (await this.fetchTeammates(person)).map(({ userId, name, publicKey }) => {
      const known = this.#pins.key(userId) ?? publicKey;
      return { userId, name, safetyNumber: safetyNumber(own.publicKey, known), changed: known !== publicKey };
    });
  }

  /** The first key that is seen for somebody becomes the pin. */
  #holdsPin(userId: string, publicKey: string): boolean {
    const pinned = this.#pins.key(userId);
    if (pinned === null) this.#pins.pinKey(userId, publicKey);
    return pinned === null || pinned === publicKey;
  }

  async #fetchUserKey({ accountKey }: Person): Promise<KeyPair | null> {
    const { publicKey, sealedPrivateKey } = await fetchRecord(this.#request, USER_KEY_PATH);
    if (typeof publicKey !== 'string' || typeof sealedPrivateKey !== 'string') return null;
    const privateKey = attempt(() => openUserPrivateKey(accountKey, sealedPrivateKey), null);
    if (privateKey === null) {
      throw new SyncError('user_key_unreadable', "Your team key doesn't open with this account's key.");
    }
    if (publicKeyOf(privateKey) !== publicKey)
      throw new SyncError('user_key_mismatch', "Your team key pair doesn't match.");
    return { publicKey, privateKey };
  }

  async #makeUserKey(person: Person): Promise<KeyPair> {
    if (this.#pins.key(person.userId))
      throw new SyncError('user_key_missing', 'Your team key is missing on the server.');
    const pair = generateKeyPair();
    const sealedPrivateKey = sealUserPrivateKey(person.accountKey, pair);
    await this.#request('PUT', USER_KEY_PATH, { publicKey: pair.publicKey, sealedPrivateKey });
    // Of two devices that race here, the cloud keeps the later one's.
    return (await this.#fetchUserKey(person)) ?? pair;
  }
}
