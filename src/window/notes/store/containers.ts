import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import type { NoteCursor, NoteListItem, NotesPage } from '../../../shared/bridge/noteRecords.ts';
import { appendNotePage, NOTE_PAGE_SIZE } from '../../../shared/notes/notePaging.ts';
import { bridge } from '../../bridge/index.ts';
import { loadInBackground } from '../loadInBackground.ts';
import {
  type ContainerKey,
  folderContainerKey,
  readContainerKey,
  spaceContainerKey,
} from './containerKeys.ts';
import { type ContainerPage, getContainerNotes, getNoteState, setNoteState } from './noteState.ts';

/** A page that was on its way when a note was deleted must not bring it back. */
export const deletedNoteIds = new Set<number>();

const requests = new Map<ContainerKey, NewestRequest>();
const firstPages = new Map<ContainerKey, Promise<NoteListItem[]>>();

function requestsOf(key: ContainerKey): NewestRequest {
  const known = requests.get(key) ?? new NewestRequest();
  requests.set(key, known);
  return known;
}

function askPage(key: ContainerKey, cursor: NoteCursor | null): Promise<NotesPage> {
  const { isFolder, id } = readContainerKey(key);
  const container = isFolder ? { folderId: id } : { spaceId: id, rootOnly: true };
  return bridge.getNotesPage({ ...container, limit: NOTE_PAGE_SIZE, cursor });
}

function keepPage(key: ContainerKey, items: NoteListItem[], { nextCursor, total }: NotesPage): void {
  setNoteState(({ containers, counts }) => ({
    containers: { ...containers, [key]: { items, nextCursor, loadingMore: false } },
    counts: counts[key] === total ? counts : { ...counts, [key]: total },
  }));
}

function changePage(key: ContainerKey, change: Partial<ContainerPage>): void {
  const { containers } = getNoteState();
  const page = containers[key];
  if (page) setNoteState({ containers: { ...containers, [key]: { ...page, ...change } } });
}

/** A fresh first page, also of a container that is loaded. */
export function loadContainerPage(key: ContainerKey): Promise<NoteListItem[]> {
  const isNewest = requestsOf(key).begin();
  const load = askPage(key, null)
    .then((page) => {
      const items = appendNotePage([], page.items, deletedNoteIds);
      if (!isNewest()) return items;
      // A further page that was asked for meanwhile would not join on to this one
      requestsOf(key).begin();
      keepPage(key, items, page);
      return items;
    })
    .finally(() => firstPages.get(key) === load && firstPages.delete(key));
  firstPages.set(key, load);
  return load;
}

export async function ensureContainerLoaded(key: ContainerKey): Promise<NoteListItem[]> {
  return getNoteState().containers[key]?.items ?? firstPages.get(key) ?? loadContainerPage(key);
}

/** After a failure the cursor stays, so the next call asks for the same page. */
export async function loadMoreContainer(key: ContainerKey): Promise<void> {
  const loaded = getNoteState().containers[key];
  if (!loaded?.nextCursor || loaded.loadingMore) return;
  const stillHolds = requestsOf(key).join();
  changePage(key, { loadingMore: true });
  const page = await askPage(key, loaded.nextCursor).catch(() => null);
  if (!stillHolds()) {
    // It is asked for once, as its reader comes to the end of the list
    await firstPages.get(key)?.catch(() => undefined);
    changePage(key, { loadingMore: false });
    return loadMoreContainer(key);
  }
  if (!page) return changePage(key, { loadingMore: false });
  keepPage(key, appendNotePage(getContainerNotes(key), page.items, deletedNoteIds), page);
}

export function setContainerExpanded(key: ContainerKey, expanded: boolean): void {
  const expandedContainers = new Set(getNoteState().expandedContainers);
  if (expandedContainers.has(key) !== expanded) {
    expandedContainers[expanded ? 'add' : 'delete'](key);
    setNoteState({ expandedContainers });
  }
  if (expanded) loadInBackground(ensureContainerLoaded(key));
}

export const toggleContainer = (key: ContainerKey): void =>
  setContainerExpanded(key, !getNoteState().expandedContainers.has(key));

export function revealContainer(spaceId: number, folderId: number | null): void {
  setContainerExpanded(spaceContainerKey(spaceId), true);
  if (folderId !== null) setContainerExpanded(folderContainerKey(folderId), true);
}

/** Forgets a folder that is gone, and the selection if it lay in there. */
export function dropFolderContainer(folderId: number): void {
  const key = folderContainerKey(folderId);
  requestsOf(key).begin();
  firstPages.delete(key);
  setContainerExpanded(key, false);
  setNoteState(({ containers: { [key]: dropped, ...containers }, activeNote, activeNoteId }) => {
    const heldIt = activeNote?.folder_id === folderId || dropped?.items.some(({ id }) => id === activeNoteId);
    return { containers, activeNoteId: heldIt ? null : activeNoteId };
  });
}
