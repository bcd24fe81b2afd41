import type { SyncResult, SyncSharedStatus, SyncTeamKey } from '../../../shared/bridge/accountRecords.ts';
import { CloudApiError } from '../../account/cloudRequest.ts';
import type { Space } from '../recordExchange.ts';
import { SyncEffects } from '../store/syncEffects.ts';
import { spaceOf } from '../store/syncedRows.ts';
import { errorInfo, SyncError } from '../syncError.ts';
import type { UnlockedNeeds } from '../unlockedNeeds.ts';
import { SharedSpaces } from './sharedSpaces.ts';

/** Of the team's keys or the cloud's rules, as opposed to a cloud that cannot be reached at all. */
function concernsOnlyTheTeam(error: unknown): boolean {
  if (error instanceof SyncError) return true;
  return error instanceof CloudApiError && error.status >= 200 && error.status < 500 && error.status !== 401;
}

/** The team's folders on this device: which of them sync, which are lost, and what a person may do with them. */
export class SharedFolders {
  readonly #needs: UnlockedNeeds;
  readonly #spaces: SharedSpaces;

  constructor(needs: UnlockedNeeds) {
    this.#needs = needs;
    this.#spaces = new SharedSpaces({ ...needs, pins: needs.store.pins });
  }

  /** The shared spaces that can sync in this pass. Trouble with the team never stops the personal space. */
  async prepare(): Promise<Space[]> {
    const { store, person, getOrg, logger } = this.#needs;
    const teamName = getOrg()?.name;
    // A folder that leaves is named after its team, which the account no longer knows by then.
    if (teamName && teamName !== store.records.getMeta('teamName'))
      store.records.setMeta('teamName', teamName);
    try {
      await this.#spaces.refresh(person, getOrg()?.role === 'admin');
      for (const id of new Set(store.rows.sharedFolders().map(spaceOf))) {
        if (!this.#spaces.isListed(id)) this.forget(id);
      }
    } catch (error) {
      if (!concernsOnlyTheTeam(error)) throw error;
      this.#spaces.error = errorInfo(error);
      logger.warn('Shared folders failed', this.#spaces.error, 'sync');
    }
    return this.#spaces.usable();
  }

  forget(spaceId: string): void {
    const { store, emit, translate, logger } = this.#needs;
    const team = store.records.getMeta('teamName');
    logger.info('A shared folder left this device', undefined, 'sync');
    this.#spaces.drop(spaceId);
    emit(
      store.moves.forgetSpace(spaceId, (name) =>
        team
          ? translate('notes.sharing.leftBehind', { name, team })
          : translate('notes.sharing.leftBehindNoTeam', { name }),
      ),
    );
  }

  /** Null for somebody who has nothing to do with a team. */
  status(): SyncSharedStatus | null {
    const org = this.#needs.getOrg();
    const live = this.#needs.store.rows.sharedFolders().filter((folder) => folder.deleted_at === null);
    if (!org && live.length === 0) return null;
    return {
      available: true,
      teamName: org?.name ?? null,
      role: org?.role ?? null,
      count: live.length,
      waitingForKey: this.#spaces.waitingCount(),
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
    if (!store.moves.shareFolder(folderId, spaceId)) return { success: false, error: 'not_shareable' };
    const effects = new SyncEffects();
    effects.folders.add(folderId);
    emit(effects);
    return { success: true, spaceId };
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
