/*
 * Works out from a folder and the sync status whether it is shared, with which team, and what the
 * user may do with it, and puts the sharing into words.
 */
import type { SyncStatus } from '../../../shared/bridge/accountRecords.ts';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import type { Translate } from '../../../shared/translate.ts';

const SYNCING_STATES: ReadonlyArray<SyncStatus['state']> = ['idle', 'syncing', 'error'];

export function folderSharingInfo(
  folder: Pick<FolderItem, 'id' | 'is_default' | 'shared_space_id'>,
  { state, shared: team }: Pick<SyncStatus, 'state' | 'shared'>,
) {
  const shared = Boolean(folder.shared_space_id);
  // Rights listed for the folder win, even a plain false; the admin role counts where the folder
  // is not listed. An unshared folder can be deleted whatever the team says.
  const rights = team?.folders.find(({ folderId }) => folderId === folder.id);
  return {
    shared,
    teamName: team?.teamName ?? null,
    canShare: !shared && !folder.is_default && Boolean(team) && SYNCING_STATES.includes(state),
    canDelete: !shared || (rights?.canDelete ?? team?.role === 'admin'),
  };
}

/** For a shared folder, as far as it is known with whom. */
export const sharingText = (team: string | null | undefined, t: Translate): string =>
  team ? t('notes.sharing.sharedWith', { team }) : t('notes.sharing.shared');
