import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { type Fields, fieldsOf, listOf, recordsOf, textOf, textOrNull } from '../../../shared/looseJson.ts';
import type { ApiRequest } from '../../account/cloudRequest.ts';
import { type KeyChain, openFolderName, sealFolderName, sharedCipher } from '../crypto/recordSealing.ts';
import { generateKey } from '../crypto/sealing.ts';
import { folderKeyFingerprint, unwrapFolderKeys, wrapFolderKeys } from '../crypto/teamKeys.ts';
import type { Space } from '../recordExchange.ts';
import type { KeyPins } from '../store/keyPins.ts';
import { errorInfo, hasCode, SyncError } from '../syncError.ts';
import { fetchRecord } from '../syncRequest.ts';
import { type Person, type Teammate, TeamTrust } from './teamTrust.ts';

const SPACES_PATH = '/v1/team/spaces';
/** Whether a space's newest key is missing to all of these. */
const isHeldByNone = ({ missingKeys }: Fields, people: ReadonlyArray<{ userId: string }>): boolean =>
  people.every(({ userId }) => listOf(missingKeys).includes(userId));
const keysPath = (spaceId: string) => `${SPACES_PATH}/${encodeURIComponent(spaceId)}/keys`;

interface SpaceState {
  readonly id: string;
  /** Null until a teammate's device has passed the key on. */
  chain: KeyChain | null;
  /** The newest one, as the cloud says. */
  keyVersion: number;
  createdBy: string | null;
  nameCiphertext: string;
  /** Nobody holds its newest key any more, so it never opens again. */
  isLost?: boolean;
}

/** One look at the team's spaces. */
interface Round {
  person: Person;
  isAdmin: boolean;
  /** Fetched at most once, and only when a space needs them. */
  teammates(): Promise<Teammate[]>;
}

interface SharedSpacesNeeds {
  request: ApiRequest;
  pins: KeyPins;
  /** A device hands a folder's key on by itself, to whomever the cloud calls a teammate. */
  keyGiven(spaceId: string, folder: string, readers: readonly Teammate[]): void;
  logger: Logger;
}

/** The keys of the team's shared folders, for one account key. It writes no notes. */
export class SharedSpaces {
  readonly trust: TeamTrust;
  error: { code: string; message?: string } | null = null;
  /** The cloud has said so itself, as opposed to an answer that lacks a folder. */
  isOffTeam = false;
  readonly #needs: SharedSpacesNeeds;
  readonly #request: ApiRequest;
  readonly #pins: KeyPins;
  readonly #logger: Logger;
  #spaces = new Map<string, SpaceState>();

  constructor(needs: SharedSpacesNeeds) {
    this.#needs = needs;
    this.trust = new TeamTrust(needs.request, needs.pins);
    this.#request = needs.request;
    this.#pins = needs.pins;
    this.#logger = needs.logger;
  }

  /** Loads new keys, passes them on to who lacks them, and rotates them where that is due and allowed. */
  async refresh(person: Person, isAdmin: boolean): Promise<void> {
    this.error = null;
    await this.trust.ensureUserKey(person);
    const listed = (await this.#list()).map((listing) => {
      const id = textOf(listing.id);
      const chain = this.#spaces.get(id)?.chain ?? null;
      const keyVersion = Number.isInteger(listing.keyVersion) ? Number(listing.keyVersion) : 1;
      const [createdBy, nameCiphertext] = [textOrNull(listing.createdBy), textOf(listing.nameCiphertext)];
      return { listing, space: { id, chain, keyVersion, createdBy, nameCiphertext } };
    });
    this.#spaces = new Map(listed.map(({ space }) => [space.id, space]));
    let teammates: Promise<Teammate[]> | undefined;
    const round = { person, isAdmin, teammates: () => (teammates ??= this.trust.fetchTeammates(person)) };
    for (const { space, listing } of listed) {
      await this.#tend(space, listing, round).catch((error) => {
        const { code } = errorInfo(error);
        this.#logger.warn('Shared folder keys failed', { code }, 'sync');
        // Somebody else rotated first; the next pass reads that version.
        if (code !== 'conflict') this.error = { code };
      });
    }
  }

  /** Those whose newest key nobody else on the team holds. */
  async heldAlone(person: Pick<Person, 'userId'>): Promise<string[]> {
    const listed = await this.#list();
    const teammates = listed.length > 0 ? await this.trust.fetchTeammates(person) : [];
    return listed.filter((listing) => isHeldByNone(listing, teammates)).map(({ id }) => textOf(id));
  }

  /** Answers the new space's id. */
  async create(name: string, person: Person): Promise<string> {
    const chain: KeyChain = [generateKey()];
    const teammates = await this.trust.fetchTeammates(person);
    const keys = await this.#wrapForAll(chain, person, teammates);
    const nameCiphertext = sealFolderName(chain, name);
    const answer = await this.#request('POST', SPACES_PATH, { nameCiphertext, keys });
    const id = textOf(fieldsOf(fieldsOf(answer).space).id);
    if (!id) throw new SyncError('invalid_response', "The server didn't return the folder.");
    const space = {
      id,
      chain: this.#pinned(id, chain),
      keyVersion: 1,
      createdBy: person.userId,
      nameCiphertext,
    };
    this.#spaces.set(id, space);
    this.#tellReaders(space, keys, teammates);
    return id;
  }

  /** As its maker called it. Null while its key is missing. */
  nameOf(spaceId: string): string | null {
    const { chain, nameCiphertext } = this.#spaces.get(spaceId) ?? {};
    return chain ? attempt(() => openFolderName(chain, nameCiphertext ?? ''), '') : null;
  }

  isListed(spaceId: string): boolean {
    return this.#spaces.has(spaceId);
  }

  drop(spaceId: string): void {
    this.#spaces.delete(spaceId);
  }

  /** Those whose key this device holds. */
  usable(): Space[] {
    return [...this.#spaces.values()].flatMap(({ id, chain }) =>
      chain ? { id, cipher: sharedCipher(chain) } : [],
    );
  }

  isLost(spaceId: string): boolean {
    return this.#spaces.get(spaceId)?.isLost === true;
  }

  holdsNewestKey(spaceId: string): boolean {
    const { chain, keyVersion = 1 } = this.#spaces.get(spaceId) ?? {};
    return (chain?.length ?? 0) >= keyVersion;
  }

  waitingCount(): number {
    return [...this.#spaces.values()].filter(({ chain, isLost }) => chain === null && !isLost).length;
  }

  createdBy(spaceId: string): string | null {
    return this.#spaces.get(spaceId)?.createdBy ?? null;
  }

  async #list(): Promise<Fields[]> {
    this.isOffTeam = false;
    try {
      const { spaces } = await fetchRecord(this.#request, SPACES_PATH, 'spaces');
      return recordsOf(spaces).filter(({ id }) => textOf(id) !== '');
    } catch (error) {
      if (!hasCode(error, 'not_on_team')) throw error;
      this.isOffTeam = true;
      return [];
    }
  }

  #tellReaders({ id }: SpaceState, keys: ReadonlyArray<{ userId: string }>, teammates: readonly Teammate[]) {
    const hasKey = ({ userId }: Teammate) => keys.some((key) => key.userId === userId);
    this.#needs.keyGiven(id, this.nameOf(id) ?? '', teammates.filter(hasKey));
  }

  async #tend(space: SpaceState, listing: Fields, round: Round): Promise<void> {
    const { keyVersion } = space;
    if ((space.chain?.length ?? 0) < keyVersion) {
      const loaded = await this.#loadChain(space.id, round.person);
      // An older version still opens older records, but never takes the place of a newer one.
      if (loaded && loaded.length > (space.chain?.length ?? 0)) space.chain = loaded;
    }
    const { id, chain, createdBy } = space;
    if (!chain) space.isLost = isHeldByNone(listing, [round.person, ...(await round.teammates())]);
    if (chain?.length !== keyVersion) return;
    if (listing.needsRotation === true && (round.isAdmin || createdBy === round.person.userId)) {
      space.chain = await this.#rotate(space, chain, round);
      return;
    }
    const missing = listOf(listing.missingKeys);
    if (missing.length === 0) return;
    const waiting = (await round.teammates()).filter(({ userId }) => missing.includes(userId));
    const keys = this.trust.wrapFor(waiting, chain);
    if (keys.length === 0) return;
    await this.#request('POST', keysPath(id), { keyVersion, keys });
    this.#tellReaders(space, keys, waiting);
  }

  async #loadChain(spaceId: string, person: Person): Promise<KeyChain | null> {
    const { keys } = await fetchRecord(this.#request, keysPath(spaceId));
    const [newest] = recordsOf(keys)
      .filter(({ keyVersion, wrappedKey }) => Number.isInteger(keyVersion) && typeof wrappedKey === 'string')
      .sort((one, other) => Number(other.keyVersion) - Number(one.keyVersion));
    if (!newest) return null;
    const chain = unwrapFolderKeys(textOf(newest.wrappedKey), await this.trust.ensureUserKey(person));
    // The cloud could hand back an old one, which a removed teammate still holds
    const isOld = chain.length < this.#pins.chain(spaceId).length;
    return chain.length === newest.keyVersion && !isOld ? this.#pinned(spaceId, chain) : null;
  }

  /** Pinned only once the cloud has taken it: a rotation may lose to another member's. */
  async #rotate(space: SpaceState, chain: KeyChain, round: Round): Promise<KeyChain> {
    const longer: KeyChain = [...chain, generateKey()];
    const teammates = await round.teammates();
    const keys = await this.#wrapForAll(longer, round.person, teammates);
    await this.#request('POST', keysPath(space.id), { keyVersion: longer.length, keys });
    this.#logger.info('Rotated a shared folder key', { version: longer.length }, 'sync');
    this.#tellReaders(space, keys, teammates);
    return this.#pinned(space.id, longer);
  }

  /** For this person's own key as it is held here, never as the cloud lists it. */
  async #wrapForAll(chain: KeyChain, person: Person, teammates: readonly Teammate[]) {
    const { publicKey } = await this.trust.ensureUserKey(person);
    return [
      { userId: person.userId, wrappedKey: wrapFolderKeys(chain, publicKey) },
      ...this.trust.wrapFor(teammates, chain),
    ];
  }

  /** A chain whose known versions differ is not this folder's, whoever wrapped it. */
  #pinned(spaceId: string, chain: KeyChain): KeyChain {
    const fingerprints = chain.map(folderKeyFingerprint);
    const known = this.#pins.chain(spaceId).slice(0, chain.length);
    if (known.some((fingerprint, index) => fingerprint !== fingerprints[index])) {
      throw new SyncError('folder_key_changed', "A shared folder's key changed on the server.");
    }
    this.#pins.pinChain(spaceId, fingerprints);
    return chain;
  }
}
