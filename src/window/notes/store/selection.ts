// What the notes' main pane shows: a note, a container, a fixed view or a label pane.
import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import type { NoteItem, NoteListItem } from '../../../shared/bridge/noteRecords.ts';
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

/**
 * Each load of the active note begins here, and the check it gets back tells whether a later load
 * has begun since.
 */
const noteRequests = new NewestRequest();
/** Asked for before the folders were known. */
let pendingFolderId: number | null = null;

interface ReadNote {
  id: number;
  answer: Promise<NoteItem | null>;
  /** Once it has come. */
  note: NoteItem | null;
}

function readNote(id: number): ReadNote {
  // A deleted note and a failed read both come out as null, so `answer` does not reject and
  // whoever awaits it needs no catch.
  const answer = bridge.getNote(id).then(
    (note) => (note?.deleted_at ? null : note),
    () => null,
  );
  const read: ReadNote = { id, answer, note: null };
  // The note is also kept as a plain value, so that loadActiveNote can show it in the same turn
  // instead of waiting for a promise.
  void answer.then((note) => {
    read.note = note;
  });
  return read;
}

let pressed: ReadNote | null = null;

/** Whoever presses the button on a note opens it when he lets go: by then it is there. */
export function readPressedNote(id: number): void {
  pressed = readNote(id);
}

/** It may be the one that has changed. */
export function forgetPressedNote(): void {
  pressed = null;
}

async function loadActiveNote(id: number | null): Promise<void> {
  // Begun before any early return, so that a switch to null or to a note already loaded also
  // outdates a read still under way.
  const isNewest = noteRequests.begin();
  const isLoaded = () => getNoteState().activeNote?.id === id;
  if (isLoaded()) return;
  // With note 5 pressed and then opened, its read is taken over: shown at once if it has come,
  // otherwise awaited below without a second request. A press on another note is dropped.
  const ahead = pressed?.id === id ? pressed : null;
  pressed = null;
  // Clears the former note, so that its text does not stand under the new id. This holds for a
  // null id too, since isLoaded is false for it.
  setNoteState({ activeNote: ahead?.note ?? null });
  if (isLoaded() || id === null || id === UNSAVED_NOTE_ID) return;
  const activeNote = await (ahead ?? readNote(id)).answer;
  // While the read was under way, another note may have been chosen, or a push may have put this
  // one in; the older answer must not overwrite either.
  if (!isNewest() || isLoaded()) return;
  // A note that could not be had gives up the selection, which runs the subscription below once
  // more with null.
  setNoteState(activeNote ? { activeNote } : { activeNoteId: null });
}

useNoteStore.subscribe(({ activeNoteId }, before) => {
  // The comparison also stops a loop, because loadActiveNote sets state itself and so calls this
  // listener again.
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
  // Going somewhere outright cancels a folder that was still waiting for the tree.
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
  // An unknown folder is kept until loadNoteTree has the folders and takes the id through
  // takePendingFolderId.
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
