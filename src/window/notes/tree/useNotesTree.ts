import { type ClipboardEvent, type KeyboardEvent, useMemo, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { ShowConfirmDialog } from '../../ui/kit/dialogs/index.ts';
import { isLetterKey, isWritingKey } from '../../ui/kit/keys/isLetterKey.ts';
import { pageDirection } from '../../ui/kit/pageDirection.ts';
import { createNote } from '../createNote.ts';
import * as store from '../store/index.ts';
import { pasteInto, typeInto } from '../typedAhead.ts';
import type { NoteCommands } from '../useNoteCommands.ts';
import { treeKeyAction } from './treeKeys.ts';
import {
  buildTreeRows,
  isStop,
  labelRowKey,
  type MoreRow,
  noteRowKey,
  type TreeFacts,
  type TreeRow,
} from './treeRows.ts';
import { useFolderCommands } from './useFolderCommands.ts';
import { useLabelSection } from './useLabelSection.ts';
import { useNoteDragAndDrop } from './useNoteDragAndDrop.ts';

/** All that the rows of the tree share. */
export type NotesTreeModel = ReturnType<typeof useNotesTree>;

const selectFacts = ({
  spaces,
  folders,
  counts,
  containers,
  expandedContainers,
  viewCounts,
}: TreeFacts): TreeFacts => ({
  spaces,
  folders,
  counts,
  containers,
  expandedContainers,
  viewCounts,
});

/** The row of what the main pane shows. */
function selectShownKey({
  activeNoteId,
  activeView,
  labelPane,
  activeContext,
}: store.NoteState): string | null {
  if (activeNoteId !== null) return noteRowKey(activeNoteId);
  if (labelPane) return labelPane.kind === 'label' ? labelRowKey(labelPane.labelId) : null;
  return activeView ? `v:${activeView}` : activeContext && store.containerKeyOf(activeContext);
}

export const useShownKey = (): string | null => store.useNoteStore(selectShownKey);

/** Only the rows that it changes for are drawn anew when another note is opened. */
export const useIsShown = (row: TreeRow): boolean =>
  store.useNoteStore((notes) => isStop(row) && selectShownKey(notes) === row.key);

const expand = (key: store.ContainerKey) => store.setContainerExpanded(key, true);

export function useNotesTree(notes: NoteCommands, confirm: ShowConfirmDialog) {
  const facts = store.useNoteStore(useShallow(selectFacts));
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  /** The row takes the focus as soon as it is drawn. */
  const [wantedKey, setWantedKey] = useState<string | null>(null);
  const [renamingKey, setRenamingKey] = useState<string | null>(null);
  const [isNamingFolder, setIsNamingFolder] = useState(false);
  const folders = useFolderCommands(confirm);
  const drag = useNoteDragAndDrop({
    onMoveToTarget: notes.moveNoteWithUndo,
    onHoverTarget: expand,
  });
  const labels = useLabelSection(notes, drag.dragState.draggingNoteId);
  const rows = useMemo(
    () => buildTreeRows(facts, isNamingFolder, labels.rows),
    [facts, isNamingFolder, labels.rows],
  );

  async function showMore({ key, container }: MoreRow): Promise<void> {
    const loaded = store.getContainerNotes(container).length;
    const hadFocus = focusedKey === key;
    await store.loadMoreContainer(container);
    const first = store.getContainerNotes(container)[loaded];
    if (first && hadFocus) setWantedKey(noteRowKey(first.id));
  }

  function activate(row: TreeRow): void {
    if (row.kind === 'view') store.openView(row.view);
    else if (row.kind === 'note') store.setActiveNoteId(row.note.id);
    else if (row.kind === 'more') void showMore(row);
    else if (row.kind === 'label') store.openLabelPane({ kind: 'label', labelId: row.label.id });
    else if (row.kind === 'label-offer' && row.offer === 'create') labels.startNaming();
    else if (row.kind === 'label-offer') labels.setIsProposing(true);
    else if (row.kind === 'folder') {
      store.openContainer(row.folder.space_id, row.folder.id);
      store.setContainerExpanded(row.key, !row.isExpanded);
    }
  }

  function remove(row: TreeRow, heir: string | undefined): void {
    if (row.kind === 'folder' && !row.folder.is_default) folders.askToDelete(row.folder, row.count);
    if (row.kind === 'label') labels.actions.requestDelete(row.label);
    if (row.kind !== 'note') return;
    setWantedKey(heir ?? null);
    void notes.deleteNote(row.note.id);
  }

  function pressKey(event: KeyboardEvent, row: TreeRow): void {
    const isOnRow = event.target === event.currentTarget;
    const isOpen = row.kind === 'note' && row.note.id === store.getActiveNoteId();
    // The space bar has nothing more to open there
    if (isOpen && (isOnRow ? isWritingKey : isLetterKey)(event)) {
      typeInto(row.note.id, row.note.title);
      return;
    }
    const action = isOnRow && treeKeyAction(event, row, rows, pageDirection());
    if (!action) return;
    event.preventDefault();
    // A key that is held would delete note after note
    if (event.repeat && action.type !== 'focus') return;
    if (action.type === 'focus') setWantedKey(action.key ?? null);
    else if (action.type === 'expand') store.setContainerExpanded(action.key, action.expanded);
    else if (action.type === 'delete') remove(row, action.heir);
    else if (action.type === 'activate') activate(row);
    else if (action.type === 'new-note') void createNote();
    else if (row.kind === 'label' || row.kind === 'note' || (row.kind === 'folder' && !row.folder.is_default))
      setRenamingKey(row.key);
  }

  function paste(event: ClipboardEvent, row: TreeRow): void {
    const isOnRow = event.target === event.currentTarget;
    if (isOnRow && row.kind === 'note' && row.note.id === store.getActiveNoteId())
      pasteInto(row.note.id, row.note.title, event);
  }

  return {
    rows,
    notes,
    folders,
    labels,
    drag,
    /** The one row that Tab reaches. */
    tabKey: (rows.find((row) => row.key === focusedKey && isStop(row)) ?? rows[0])?.key,
    wantedKey,
    renamingKey,
    focusRow: setWantedKey,
    setFocusedKey,
    setRenamingKey,
    setIsNamingFolder,
    activate,
    pressKey,
    paste,
  };
}
