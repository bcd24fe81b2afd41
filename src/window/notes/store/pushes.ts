// Keeps the loaded rows current from what the service pushes. Only counts are read anew, but for a large download.
import type { NoteItem, NoteListItem } from '../../../shared/bridge/noteRecords.ts';
import {
  isWholeNote,
  type NoteListEvent,
  placeNoteInList,
  toNoteListItem,
  withoutNote,
} from '../../../shared/notes/notePaging.ts';
import { bridge } from '../../bridge/index.ts';
import { loadInBackground } from '../loadInBackground.ts';
import { type ContainerKey, containerKeyOf, containerOf } from './containerKeys.ts';
import { deletedNoteIds, dropFolderContainer, loadContainerPage } from './containers.ts';
import { refreshFolders, refreshViewCounts } from './counts.ts';
import {
  type ContainerPage,
  findLoadedNote,
  getNoteState,
  loadedContainers,
  type NoteState,
  setNoteState,
  useNoteStore,
} from './noteState.ts';
import { forgetPressedNote, setActiveContext } from './selection.ts';

const BURST_MS = 250;
const DOWNLOAD_RELOAD_MS = 2000;

const listeners = new Set<(event: NoteListEvent) => void>();
let isSubscribed = false;

/** For lists that the store does not hold. Answers how to stop listening. */
export function subscribeNoteEvents(listener: (event: NoteListEvent) => void): () => void {
  ensureNoteSubscriptions();
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function emitNoteEvent(event: NoteListEvent): void {
  forgetPressedNote();
  for (const listener of [...listeners]) listener(event);
}

const homeOf = (note: NoteItem | NoteListItem) => containerKeyOf(containerOf(note));
const refreshNow = () => loadInBackground(refreshFolders());

/** One run answers all the calls that came while it waited. */
function gathered(run: () => void, waitMs: number): () => void {
  let isPlanned = false;
  return () => {
    if (isPlanned) return;
    isPlanned = true;
    setTimeout(() => {
      isPlanned = false;
      run();
    }, waitMs);
  };
}

function reloadLists(): void {
  for (const [key] of loadedContainers()) loadInBackground(loadContainerPage(key));
  refreshNow();
  emitNoteEvent({ type: 'reset' });
}

const refreshSoon = gathered(refreshNow, BURST_MS);

/** The containers after a change of their rows; those that it leaves alone keep their identity. */
function changeRows(
  change: (key: ContainerKey, page: ContainerPage) => NoteListItem[],
): NoteState['containers'] {
  let { containers } = getNoteState();
  for (const [key, page] of loadedContainers()) {
    const items = change(key, page);
    if (items !== page.items) containers = { ...containers, [key]: { ...page, items } };
  }
  return containers;
}

function placeRow(row: NoteListItem): NoteState['containers'] {
  return changeRows((key, { items, nextCursor }) =>
    placeNoteInList(items, row, key === homeOf(row), nextCursor),
  );
}

/** The open note keeps its row: a list that moves as he has written puts another note under the pointer of its writer. */
function renewRow(row: NoteListItem): NoteState['containers'] {
  const home = getNoteState().containers[homeOf(row)];
  if (!home?.items.some(({ id }) => id === row.id)) return placeRow(row);
  return changeRows((_key, { items }) => items.map((item) => (item.id === row.id ? row : item)));
}

function place(type: 'added' | 'updated', note: NoteItem): void {
  const row = toNoteListItem(note);
  const isOpen = note.id === getNoteState().activeNoteId;
  const containers = isOpen ? renewRow(row) : placeRow(row);
  setNoteState(isOpen && isWholeNote(note) ? { containers, activeNote: note } : { containers });
  emitNoteEvent({ type, note });
}

function placeLeftNote({ activeNoteId }: NoteState, before: NoteState): void {
  const left = activeNoteId !== before.activeNoteId && findLoadedNote(before.activeNoteId ?? 0);
  if (left) setNoteState({ containers: placeRow(left) });
}

/** The row that takes a removed one's place in its list, or the one before it. */
function successorOf(id: number): number | null {
  for (const [, { items }] of loadedContainers()) {
    const index = items.findIndex((row) => row.id === id);
    if (index !== -1) return (items[index + 1] ?? items[index - 1])?.id ?? null;
  }
  return null;
}

function added(note: NoteItem): void {
  if (note.deleted_at) return;
  deletedNoteIds.delete(note.id);
  place('added', note);
  refreshNow();
}

function updated(note: NoteItem): void {
  const before = findLoadedNote(note.id);
  place('updated', note);
  if (!before) refreshSoon();
  else if (homeOf(before) !== homeOf(note)) refreshNow();
  else if (before.note_type !== note.note_type) void refreshViewCounts();
}

function deleted({ id }: { id: number }): void {
  deletedNoteIds.add(id);
  const containers = changeRows((_key, { items }) => withoutNote(items, id));
  const isOpen = id === getNoteState().activeNoteId;
  setNoteState(isOpen ? { containers, activeNote: null, activeNoteId: successorOf(id) } : { containers });
  emitNoteEvent({ type: 'deleted', id });
  refreshNow();
}

function folderDeleted({ id }: { id: number }): void {
  dropFolderContainer(id);
  const { activeContext } = getNoteState();
  if (activeContext?.folderId === id) setActiveContext(activeContext.spaceId, null);
  refreshNow();
  emitNoteEvent({ type: 'reset' });
}

/** Answers whether the note is back, or null where nobody is writing in it. */
let rescueNote: (id: number) => Promise<boolean> | null = () => null;

/** Nobody's page is taken away from under his hands, whoever deletes the note elsewhere. */
export function rescueWrittenNotes(rescue: typeof rescueNote): void {
  rescueNote = rescue;
}

function deletedElsewhere(gone: { id: number }): void {
  const rescue = gone.id === getNoteState().activeNoteId ? rescueNote(gone.id) : null;
  if (rescue) void rescue.then((isBack) => isBack || deleted(gone));
  else deleted(gone);
}

/** From the first call on, for as long as the page lives. */
export function ensureNoteSubscriptions(): void {
  if (isSubscribed) return;
  isSubscribed = true;
  useNoteStore.subscribe(placeLeftNote);
  bridge.onNoteAdded(added);
  const reloadSoon = gathered(reloadLists, DOWNLOAD_RELOAD_MS);
  bridge.onManyNotesAdded(() => {
    // Restored ones may be among them
    deletedNoteIds.clear();
    reloadSoon();
  });
  bridge.onNoteUpdated((note) => (note.deleted_at ? deletedElsewhere(note) : updated(note)));
  bridge.onNoteDeleted(deletedElsewhere);
  bridge.onFolderDeleted(folderDeleted);
  bridge.onFoldersChanged(refreshSoon);
  bridge.onDeletedNotesChanged(() => void refreshViewCounts());
}
