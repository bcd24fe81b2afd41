/*
 * Loads the spaces and folders of the notes tree, settles which container is opened, and creates,
 * renames and deletes folders through the bridge. A load takes a waiting folder first, then the
 * container already open, and falls back to the private space. Overlapping loads are told apart by
 * `treeRequests`, and one that has been overtaken stops before it touches the selection.
 * Successful folder changes read the folders anew, and their results go back to the caller,
 * failures included.
 */
import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import type { FolderItem, NoteListItem, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { findPersonalFolder, findPrivateSpace } from '../folderNames.ts';
import { loadInBackground } from '../loadInBackground.ts';
import {
  containerKeyOf,
  folderContainerKey,
  type NoteContainer,
  spaceContainerKey,
} from './containerKeys.ts';
import { dropFolderContainer, ensureContainerLoaded, loadContainerPage } from './containers.ts';
import { refreshFolders } from './counts.ts';
import { getNoteState, setNoteState } from './noteState.ts';
import { emitNoteEvent, ensureNoteSubscriptions } from './pushes.ts';
import { enterContainer, setActiveNoteId, takePendingFolderId } from './selection.ts';

const treeRequests = new NewestRequest();

/** Where the user has asked to be, if that place still exists. */
function chosenContainer(spaces: SpaceItem[], folders: FolderItem[]): NoteContainer | null {
  // The waiting id is used up here even if no such folder exists, so it cannot pull a later load
  // away from where the user has gone.
  const pendingId = takePendingFolderId();
  const pending = folders.find(({ id }) => id === pendingId);
  if (pending) return { spaceId: pending.space_id, folderId: pending.id };
  const { activeContext: open } = getNoteState();
  if (!open || !spaces.some(({ id }) => id === open.spaceId)) return null;
  // A null folder means the root of the space, which needs no check beyond that of the space
  // itself.
  return open.folderId === null || folders.some(({ id }) => id === open.folderId) ? open : null;
}

/** Opens the space's own first folder, and in it the newest note unless something else is shown. */
async function enterSpace(spaceId: number, folders: FolderItem[]): Promise<void> {
  const own = folders.filter(({ space_id }) => space_id === spaceId);
  // Without any folder of its own the space is opened at its root, with null as the folder.
  const folderId = (findPersonalFolder(own) ?? own[0])?.id ?? null;
  enterContainer(spaceId, folderId);
  const [newest] = await ensureContainerLoaded(containerKeyOf({ spaceId, folderId }));
  // Read after the wait, since the user may have opened a note, a view or another folder
  // meanwhile; then the newest note is left unopened.
  const { activeContext, activeNoteId, activeView, labelPane } = getNoteState();
  const showsNothing = activeNoteId === null && !activeView && !labelPane;
  if (newest && showsNothing && activeContext?.folderId === folderId) setActiveNoteId(newest.id);
}

function loadExpandedContainers(spaces: SpaceItem[], folders: FolderItem[]): void {
  // Keys are built from what exists now, so an unfolded container whose folder is gone is not
  // asked for.
  const keys = [
    ...spaces.map(({ id }) => spaceContainerKey(id)),
    ...folders.map(({ id }) => folderContainerKey(id)),
  ];
  for (const key of keys) {
    if (getNoteState().expandedContainers.has(key)) loadInBackground(ensureContainerLoaded(key));
  }
}

/** Settles when the open container's first page is in. A container that the user chose opens no note by itself. */
export async function loadNoteTree(): Promise<void> {
  const isNewest = treeRequests.begin();
  // Listening starts before the reads, so that a change pushed while they run is not missed.
  ensureNoteSubscriptions();
  setNoteState({ isTreeLoading: true });
  try {
    const [spaces, folders] = await Promise.all([bridge.getSpaces(), refreshFolders()]);
    // Leaving here also keeps the waiting folder id for the newer load, as chosenContainer would
    // have used it up.
    if (!isNewest()) return;
    setNoteState({ spaces });
    loadExpandedContainers(spaces, folders);
    const chosen = chosenContainer(spaces, folders);
    const space = findPrivateSpace(spaces);
    if (chosen) {
      enterContainer(chosen.spaceId, chosen.folderId);
      await ensureContainerLoaded(containerKeyOf(chosen));
    } else if (space) await enterSpace(space.id, folders);
  } finally {
    // Runs after a failure too. An overtaken load leaves the flag alone, because the newer one is
    // still loading.
    if (isNewest()) setNoteState({ isTreeLoading: false });
  }
}

export async function loadFolderNotes(folderId: number | null): Promise<NoteListItem[]> {
  ensureNoteSubscriptions();
  return folderId === null ? [] : loadContainerPage(folderContainerKey(folderId));
}

export async function createFolderInSpace(name: string, spaceId: number | null) {
  const result = await bridge.createFolder(name, spaceId);
  if (result.success) await refreshFolders();
  return result;
}

export async function renameFolderById(folderId: number, name: string) {
  const result = await bridge.renameFolder(folderId, name);
  if (result.success) await refreshFolders();
  return result;
}

export async function deleteFolderById(folderId: number) {
  const result = await bridge.deleteFolder(folderId);
  if (!result.success) return result;
  // The rows go before the folders are read anew, and the reset then tells the lists that the
  // store does not hold.
  dropFolderContainer(folderId);
  const folders = await refreshFolders();
  emitNoteEvent({ type: 'reset' });
  // Taken after the waits: if the user has moved to another folder by now, he is left there.
  const { activeContext } = getNoteState();
  if (activeContext?.folderId === folderId) await enterSpace(activeContext.spaceId, folders);
  return result;
}
