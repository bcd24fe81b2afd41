// What the notes' main pane shows: a note, a container, a fixed view or a label pane.
import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import type { NoteListItem } from '../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { loadInBackground } from '../loadInBackground.ts';
import { containerKeyOf } from './containerKeys.ts';
import { ensureContainerLoaded, revealContainer } from './containers.ts';
import { refreshViewCounts } from './counts.ts';
import {
  type FixedNotesView,
  getNoteState,
  type LabelPane,
  setNoteState,
  UNSAVED_NOTE_ID,
  useNoteStore,
} from './noteState.ts';

const noteRequests = new NewestRequest();
/** Asked for before the folders were known. */
let pendingFolderId: number | null = null;

async function loadActiveNote(id: number | null): Promise<void> {
  const isNewest = noteRequests.begin();
  const isLoaded = () => getNoteState().activeNote?.id === id;
  if (isLoaded()) return;
  setNoteState({ activeNote: null });
  if (id === null || id === UNSAVED_NOTE_ID) return;
  const note = await bridge.getNote(id).catch(() => null);
  if (!isNewest() || isLoaded()) return;
  setNoteState(note && !note.deleted_at ? { activeNote: note } : { activeNoteId: null });
}

useNoteStore.subscribe(({ activeNoteId }, before) => {
  if (activeNoteId !== before.activeNoteId) void loadActiveNote(activeNoteId);
});

export const getActiveNoteId = (): number | null => getNoteState().activeNoteId;

export const setActiveNoteId = (activeNoteId: number | null): void => setNoteState({ activeNoteId });

export function setActiveContext(spaceId: number, folderId: number | null): void {
  const activeContext = { spaceId, folderId };
  setNoteState({ activeContext });
  loadInBackground(ensureContainerLoaded(containerKeyOf(activeContext)));
}

/** Opens a container and unfolds the tree down to it. */
export function enterContainer(spaceId: number, folderId: number | null): void {
  pendingFolderId = null;
  setActiveContext(spaceId, folderId);
  revealContainer(spaceId, folderId);
}

export function openNoteInTree(note: Pick<NoteListItem, 'id' | 'space_id' | 'folder_id'>): void {
  enterContainer(note.space_id, note.folder_id);
  setActiveNoteId(note.id);
}

export const setActiveView = (activeView: FixedNotesView | null): void =>
  setNoteState({ activeView, labelPane: null });

export function openFolderById(folderId: number): void {
  setActiveView(null);
  const folder = getNoteState().folders.find(({ id }) => id === folderId);
  if (folder) enterContainer(folder.space_id, folderId);
  else pendingFolderId = folderId;
}

export function takePendingFolderId(): number | null {
  const folderId = pendingFolderId;
  pendingFolderId = null;
  return folderId;
}

export function openContainer(spaceId: number, folderId: number | null): void {
  setNoteState({ activeNoteId: null, activeView: null, labelPane: null });
  enterContainer(spaceId, folderId);
}

export function openView(activeView: FixedNotesView): void {
  setNoteState({ activeView, activeNoteId: null, labelPane: null });
  void refreshViewCounts();
}

export const openLabelPane = (labelPane: LabelPane): void =>
  setNoteState({ labelPane, activeView: null, activeNoteId: null });

export const closeLabelPane = (): void => setNoteState({ labelPane: null });
