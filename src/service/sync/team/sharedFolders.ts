import type { SyncResult, SyncSharedStatus, SyncTeamKey } from '../../../shared/bridge/accountRecords.ts';
import { listOf, parseJson, recordsOf, textOf, textOrNull } from '../../../shared/looseJson.ts';
import { CloudApiError } from '../../account/cloudRequest.ts';
import type { PassNeeds } from '../passNeeds.ts';
import type { RecordExchange, Space } from '../recordExchange.ts';
import { SyncEffects } from '../store/syncEffects.ts';
import { spaceOf, stableIdOf } from '../store/syncedRows.ts';
import { errorInfo, SyncError } from '../syncError.ts';
import { cipherFor } from './ownWords.ts';
import { SharedSpaces } from './sharedSpaces.ts';
import type { Teammate } from './teamTrust.ts';

/** One answer that lacks a folder may be a mistake, and its notes would leave it for good. */
const ABSENCES_BEFORE_LOSS = 3;
type NewReaders = NonNullable<SyncSharedStatus['newReaders']>;

/** Of the team's keys or the cloud's rules, as opposed to a cloud that cannot be reached at all. */
function concernsOnlyTheTeam(error: unknown): boolean {
  if (error instanceof SyncError) return true;
  return error instanceof CloudApiError && error.status >= 200 && error.status < 500 && error.status !== 401;
}

/** The team's folders on this device: which of them sync, which are lost, and what a person may do with them. */
export class SharedFolders {
  readonly #needs: PassNeeds;
  readonly #spaces: SharedSpaces;
  /** How often in a row the cloud did not know a space that this device does. */
  readonly #absences = new Map<string, number>();
  /** For a space that this person has not let in: null where it holds anything, else how far it was read in vain. */
  readonly #offers = new Map<string, number | null>();
  readonly #exchange: Pick<RecordExchange, 'skipDeleted'>;

  constructor(needs: PassNeeds, exchange: Pick<RecordExchange, 'skipDeleted'>) {
    this.#needs = needs;
    this.#exchange = exchange;
    this.#spaces = new SharedSpaces({
      ...needs,
      pins: needs.store.pins,
      keyGiven: (...given) => this.#noteReaders(...given),
    });
  }

  /** The shared spaces that can sync in this pass. Trouble with the team never stops the personal space. */
  async prepare(): Promise<Space[]> {
    const { store, person, getOrg, teamChanged, tellShared, logger } = this.#needs;
    const teamName = getOrg()?.name;
    // A folder that leaves is named after its team, which the account no longer knows by then.
    if (teamName && teamName !== store.records.getMeta('teamName'))
      store.records.setMeta('teamName', teamName);
    try {
      await this.#spaces.refresh(person, getOrg()?.role === 'admin');
      if (this.#spaces.isOffTeam ? getOrg() : !getOrg() && this.#spaces.usable().length > 0) teamChanged();
      for (const id of store.records.sharedSpaces()) {
        if (this.#spaces.isListed(id) && !this.#spaces.isLost(id)) this.#absences.delete(id);
        else this.miss(id);
      }
      // The cloud keeps the spaces of folders that were deleted
      for (const space of this.#spaces.usable()) {
        const since = this.#offers.get(space.id) ?? 0;
        if (!this.isOpen(space.id) && this.#offers.get(space.id) !== null)
          this.#offers.set(space.id, await this.#exchange.skipDeleted(space, since));
      }
    } catch (error) {
      if (!concernsOnlyTheTeam(error)) throw error;
      this.#spaces.error = errorInfo(error);
      logger.warn('Shared folders failed', this.#spaces.error, 'sync');
    }
    // Who has just been given a key is named before anything more goes up under it
    tellShared();
    return this.#spaces.usable().map(({ id, cipher }) => ({ id, cipher: cipherFor(person, cipher) }));
  }

  /**
   * This person has made it, has let it in, or has it by their own records. It stays open when its folder was deleted for
   * good, or the team would never hear of that.
   */
  isOpen(spaceId: string): boolean {
    const { records } = this.#needs.store;
    return (
      records.getMeta(`made:${spaceId}`) !== null ||
      records.getMeta(`accepted:${spaceId}`) !== null ||
      records.knowsSpace(spaceId)
    );
  }

  /** A device that could not fetch the newest key still reads, but a removed teammate would read what it writes. */
  mayWrite(spaceId: string): boolean {
    return this.isOpen(spaceId) && this.#isProven(spaceId) && this.#spaces.holdsNewestKey(spaceId);
  }

  /**
   * Whether the key is surely the folder's. A device that has just learned of a shared folder takes the first key that
   * the cloud hands it. But the cloud does not know the folder's id, so it cannot have filed the folder's own record.
   */
  #isProven(spaceId: string): boolean {
    const { records, rows } = this.#needs.store;
    const isFiled = (local_id: string) =>
      (records.find({ space: spaceId, kind: 'folder', local_id })?.seq ?? 0) > 0;
    return (
      records.getMeta(`made:${spaceId}`) !== null ||
      rows.foldersOfSpace(spaceId).every((folder) => isFiled(stableIdOf(folder)))
    );
  }

  /** For a space that the cloud does not know, or whose key nobody has. */
  miss(spaceId: string): void {
    const absences = (this.#absences.get(spaceId) ?? 0) + 1;
    this.#absences.set(spaceId, absences);
    // Under a new account key the other devices' folder of that name must find its own here
    const isFirstPass = this.#needs.store.records.getMeta('lastSyncedAt') === null;
    const isSure = this.#spaces.isOffTeam || (isFirstPass && this.#spaces.isLost(spaceId));
    if (isSure || absences >= ABSENCES_BEFORE_LOSS) this.#forget(spaceId);
  }

  #forget(spaceId: string): void {
    const { store, emit, translate, logger } = this.#needs;
    const team = store.records.getMeta('teamName');
    const nameLeftBehind = (name: string) =>
      team
        ? translate('notes.sharing.leftBehind', { name, team })
        : translate('notes.sharing.leftBehindNoTeam', { name });
    const isLost = this.#spaces.isLost(spaceId);
    logger.info('A shared folder left this device', { isLost }, 'sync');
    this.#spaces.drop(spaceId);
    emit(isLost ? store.left.takeBack(spaceId) : store.left.forgetSpace(spaceId, nameLeftBehind));
  }

  /** Null for somebody who has nothing to do with a team. */
  status(): SyncSharedStatus | null {
    const org = this.#needs.getOrg();
    const live = this.#needs.store.rows.sharedFolders().filter((folder) => folder.deleted_at === null);
    const invitations = this.#spaces
      .usable()
      .filter(({ id }) => !this.isOpen(id) && this.#offers.get(id) === null)
      .map(({ id }) => ({ spaceId: id, name: this.#spaces.nameOf(id) ?? '' }));
    if (!org && live.length + invitations.length === 0) return null;
    return {
      available: true,
      teamName: org?.name ?? null,
      role: org?.role ?? null,
      count: live.length,
      waitingForKey: this.#spaces.waitingCount(),
      invitations,
      newReaders: this.#newReaders(),
      keyChanges: this.#spaces.trust.keyChanges(),
      error: this.#spaces.error,
      folders: live.map((folder) => ({
        folderId: folder.id,
        spaceId: spaceOf(folder),
        canDelete: this.isCreatorOf(spaceOf(folder)) || org?.role === 'admin',
      })),
    };
  }

  isCreatorOf(spaceId: string): boolean {
    return this.#spaces.createdBy(spaceId) === this.#needs.person.userId;
  }

  /** The folder and its notes move into the new space at the next pass. */
  async share(folderId: number): Promise<SyncResult & { spaceId?: string }> {
    const { store, person, emit } = this.#needs;
    const folder = store.rows.folder(folderId);
    if (!folder || folder.deleted_at) return { success: false, error: 'not_found' };
    if (folder.is_default) return { success: false, error: 'default_folder' };
    if (folder.shared_space_id) return { success: false, error: 'already_shared' };
    const spaceId = await this.#spaces.create(folder.name, person);
    store.records.setMeta(`made:${spaceId}`, 1);
    const effects = new SyncEffects();
    if (!store.moves.shareFolder(folderId, spaceId, effects))
      return { success: false, error: 'not_shareable' };
    emit(effects);
    return { success: true, spaceId };
  }

  accept(spaceId: string): SyncResult {
    if (!this.#spaces.isListed(spaceId)) return { success: false, error: 'not_found' };
    this.#needs.store.records.setMeta(`accepted:${spaceId}`, 1);
    return { success: true };
  }

  newReadersTold(): SyncResult {
    this.#needs.store.records.setMeta('newReaders', '[]');
    this.#needs.tellShared();
    return { success: true };
  }

  #newReaders(): NewReaders {
    const stored = recordsOf(parseJson(this.#needs.store.records.getMeta('newReaders') ?? ''));
    return stored.map(({ name, folder }) => ({ name: textOrNull(name), folder: textOf(folder) }));
  }

  /** A rotation gives everybody a key anew, so only those count who had none before. */
  #noteReaders(spaceId: string, folder: string, readers: readonly Teammate[]): void {
    const { records } = this.#needs.store;
    const known = listOf(parseJson(records.getMeta(`readers:${spaceId}`) ?? ''));
    const added = readers.filter(({ userId }) => !known.includes(userId));
    if (added.length === 0) return;
    records.setMeta(`readers:${spaceId}`, JSON.stringify([...known, ...added.map(({ userId }) => userId)]));
    const news = added.map(({ name }) => ({ name, folder }));
    records.setMeta('newReaders', JSON.stringify([...this.#newReaders(), ...news]));
  }

  trust(userId: string, safetyNumber: string): SyncResult {
    const result = this.#spaces.trust.trust(userId, safetyNumber);
    if (result.success) this.#needs.logger.info("Trusted a teammate's changed key", undefined, 'sync');
    return result;
  }

  teamKeys(): Promise<SyncTeamKey[]> {
    return this.#spaces.trust.teamKeys(this.#needs.person);
  }
}
