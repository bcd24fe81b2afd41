/*
 * Draws the navigation tree of views, labels, spaces, folders and notes as one flat virtual list.
 * `useNotesTree` builds the rows and holds the state they share, such as drag, renaming and focus;
 * `Row` picks the component by the row's kind and passes the whole model on. The dialogs stand
 * beside the list, not in a row, so they stay when the row that opened them is scrolled away.
 */
import { useTranslation } from 'react-i18next';
import { openLabelPane, useNoteStore } from '../../../notes/store/index.ts';
import { isHeading, noteRowKey, type TreeRow } from '../../../notes/tree/treeRows.ts';
import { type NotesTreeModel, useNotesTree, useShownKey } from '../../../notes/tree/useNotesTree.ts';
import type { NoteCommands } from '../../../notes/useNoteCommands.ts';
import { ConfirmDialog, useDialogs } from '../../kit/dialogs/index.ts';
import { SpinnerIcon } from '../../kit/icons/index.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { LabelDialogs } from '../../labels/LabelDialogs.tsx';
import { LabelProposalsDialog } from '../../labels/LabelProposalsDialog.tsx';
import { FolderItemRow, NewFolderItemRow, SpaceHeading } from './folderRows.tsx';
import { LabelItemRow, LabelOfferItemRow, LabelsHeading, NewLabelItemRow } from './labelRows.tsx';
import { MoreItemRow, NoteItemRow, ViewItemRow } from './noteRows.tsx';

/**
 * In pixels, and it has to agree with what the row components draw, as the list places rows by
 * these numbers.
 */
const heightOf = (row: TreeRow) => (isHeading(row) ? 44 : 30);

/**
 * `row.kind` narrows the type, so each component gets its own sort of row. A new kind needs a case
 * here, or it has nothing to draw.
 */
function Row({ row, tree }: { row: TreeRow; tree: NotesTreeModel }) {
  switch (row.kind) {
    case 'view':
      return <ViewItemRow row={row} tree={tree} />;
    case 'labels':
      return <LabelsHeading row={row} tree={tree} />;
    case 'label':
      return <LabelItemRow row={row} tree={tree} />;
    case 'new-label':
      return <NewLabelItemRow row={row} tree={tree} />;
    case 'label-offer':
      return <LabelOfferItemRow row={row} tree={tree} />;
    case 'space':
      return <SpaceHeading row={row} tree={tree} />;
    case 'folder':
      return <FolderItemRow row={row} tree={tree} />;
    case 'new-folder':
      return <NewFolderItemRow row={row} tree={tree} />;
    case 'note':
      return <NoteItemRow row={row} tree={tree} />;
    case 'more':
      return <MoreItemRow row={row} tree={tree} />;
  }
}

/** The way to every note: the fixed views, the labels, and the folders with what is in them. */
export function NotesTree({ commands }: { commands: NoteCommands }) {
  const { t } = useTranslation();
  // `useNotesTree` gets the function that asks, and the one `ConfirmDialog` below shows the
  // question, whichever action it came from.
  const { confirmDialog, showConfirmDialog, hideConfirmDialog } = useDialogs();
  const tree = useNotesTree(commands, showConfirmDialog);
  // Only a first load shows the spinner. Once there are spaces, a reload leaves the tree in place,
  // with its scroll position and focus.
  const isLoading = useNoteStore(({ isTreeLoading, spaces }) => isTreeLoading && spaces.length === 0);
  if (isLoading) return <SpinnerIcon size={16} className="mx-auto mt-6 animate-spin text-faint" />;

  // With nothing dragged this is the key of a note 0, which keeps the list below free of undefined
  // from the drag.
  const dragged = noteRowKey(tree.drag.dragState.draggingNoteId ?? 0);
  // Rows that `keep` answers true for, wherever the list is scrolled: the one in the tab order,
  // the one wanted next, the one being renamed, the one being dragged and the two inputs for new
  // names. Taken out of the page, an element loses its focus, and an input the name typed so far.
  // A new state that ties the user to a row needs its key here.
  const inUse = [tree.tabKey, tree.wantedKey, tree.renamingKey, dragged, 'new-folder', 'new-label'];
  return (
    <>
      <VirtualRows
        role="tree"
        aria-label={t('notes.list.title')}
        rows={tree.rows}
        heightOf={heightOf}
        keep={({ key }) => inUse.includes(key)}
        useChosen={useShownKey}
      >
        {(row) => <Row row={row} tree={tree} />}
      </VirtualRows>
      <ConfirmDialog {...confirmDialog} onOpenChange={hideConfirmDialog} />
      <LabelDialogs actions={tree.labels.actions} />
      <LabelProposalsDialog
        open={tree.labels.isProposing}
        onOpenChange={tree.labels.setIsProposing}
        onReview={() => openLabelPane({ kind: 'review', labelId: null })}
      />
    </>
  );
}
