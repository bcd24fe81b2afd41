/*
 * Offers the actions for notes ticked in a label's list: select all or clear, keep, add a label,
 * move, reprocess, remove and done. The ticked ids live in the selection that the caller passes
 * in, and one bulk edit built from label and selection is shared by the buttons. Most actions
 * therefore take no ids; confirming is the exception, as it concerns just part of the selection.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../../shared/bridge/labelRecords.ts';
import { inBackground } from '../../../inBackground.ts';
import { isUnconfirmed } from '../../../labels/labelChips.ts';
import { useBulkEdit } from '../../../labels/page/useBulkEdit.ts';
import type { useLabelNotesPage } from '../../../labels/page/useLabelNotesPage.ts';
import type { NoteSelection } from '../../../labels/page/useNoteSelection.ts';
import { folderDisplayName } from '../../../notes/folderNames.ts';
import { useFolders } from '../../../notes/store/index.ts';
import { Button, type ButtonProps } from '../../kit/controls/index.ts';
import { ConfirmDialog } from '../../kit/dialogs/index.ts';
import { FolderIcon } from '../../kit/icons/index.ts';
import { lazyPart } from '../../kit/lazyPart.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { LabelPickerPopover } from '../LabelPicker.tsx';
import { SelectionBar } from '../SelectionBar.tsx';

/**
 * Loaded through a dynamic import, so the dialog's code is not part of this module's static
 * imports.
 */
const ReprocessDialog = lazyPart(
  () => import('../../meeting/reprocess/ReprocessDialog.tsx'),
  'ReprocessDialog',
);

/**
 * The list gives the total and all ids, which may go beyond its loaded rows; the selection holds
 * what is ticked.
 */
interface LabelSelectionBarProps {
  label: LabelItem;
  list: ReturnType<typeof useLabelNotesPage>;
  selection: NoteSelection;
  onDone(): void;
}

/**
 * selected is a snapshot of the ids for counting and choosing; the edit works from the selection
 * it was made with.
 */
interface EditProps {
  selected: number[];
  edit: ReturnType<typeof useBulkEdit>;
}

/**
 * The props come last, so a className given by a caller replaces the padding here. Passing them
 * all on also matters under a menu trigger with asChild, which hands its handlers to this button.
 */
const BarButton = (props: ButtonProps) => <Button size="sm" variant="ghost" className="px-2" {...props} />;

/**
 * Disabled without folders too, since the menu would open empty.
 */
function MoveMenu({ selected, edit }: EditProps) {
  const { t } = useTranslation();
  const folders = useFolders();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <BarButton disabled={selected.length === 0 || folders.length === 0}>
          {t('labels.edit.move')}
        </BarButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="max-w-64">
        {folders.map((folder) => (
          <DropdownMenuItem key={folder.id} onSelect={() => edit.moveTo(folder)}>
            <FolderIcon size={15} />
            <bdi className="truncate">{folderDisplayName(folder, t)}</bdi>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** One meeting gets all the choices; several go with the defaults. */
function Reprocess({ selected, edit }: EditProps) {
  const { t } = useTranslation();
  // One flag serves both dialogs; the number of ticked notes decides which of them it opens.
  const [isAsking, setIsAsking] = useState(false);
  // With [7] this is 7 and the full dialog opens for that note. With [] or [7, 8] it is undefined
  // and the confirm dialog is used, whose extra length check keeps it from asking about 0
  // meetings.
  const only = selected.length === 1 ? selected[0] : undefined;
  return (
    <>
      <BarButton disabled={selected.length === 0} onClick={() => setIsAsking(true)}>
        {t('labels.edit.reprocess')}
      </BarButton>
      {only === undefined ? (
        <ConfirmDialog
          open={isAsking && selected.length > 0}
          onOpenChange={setIsAsking}
          title={t('labels.edit.reprocessTitle', { count: selected.length })}
          description={t('labels.edit.reprocessDescription')}
          confirmText={t('labels.edit.reprocessConfirm')}
          onConfirm={edit.reprocess}
        />
      ) : (
        <ReprocessDialog
          open={isAsking}
          onOpenChange={setIsAsking}
          noteId={only}
          onQueued={() => edit.tellQueued(1)}
        />
      )}
    </>
  );
}

export function LabelSelectionBar({ label, list, selection, onDone }: LabelSelectionBarProps) {
  const { t } = useTranslation();
  const edit = useBulkEdit(label, selection);
  const selected = [...selection.ids];
  const isEmpty = selected.length === 0;
  // With a total of 3, three ticked notes turn "select all" into "clear". Without the isEmpty
  // check an empty list would count as fully selected, because 0 >= 0.
  const hasAll = !isEmpty && selected.length >= list.total;
  // Looks through the loaded rows only, because the link is known just for those. Of 50 ticked
  // notes with 20 loaded, at most 20 can be confirmed here. Rows may still be undefined, hence the
  // fallback.
  const unconfirmed = (list.rows ?? []).filter(
    ({ id, link }) => selection.ids.has(id) && isUnconfirmed(link),
  );
  // Select all fetches the ids first and ticks them when they arrive, so notes that have not been
  // scrolled to are included.
  return (
    <SelectionBar count={selected.length}>
      {hasAll ? (
        <BarButton onClick={selection.clear}>{t('labels.view.clear')}</BarButton>
      ) : (
        <BarButton
          disabled={list.total === 0}
          onClick={() => inBackground(list.allIds().then(selection.set), 'Failed to load notes', 'labels')}
        >
          {t('labels.edit.selectAll', { count: list.total })}
        </BarButton>
      )}
      {unconfirmed.length > 0 && (
        <BarButton onClick={onFirstClick(() => edit.confirm(unconfirmed.map(({ id }) => id)))}>
          {t('labels.view.keep')}
        </BarButton>
      )}
      <LabelPickerPopover exceptId={label.id} onPick={edit.addLabel}>
        <BarButton disabled={isEmpty}>{t('labels.edit.addLabel')}</BarButton>
      </LabelPickerPopover>
      <MoveMenu selected={selected} edit={edit} />
      <Reprocess selected={selected} edit={edit} />
      <BarButton disabled={isEmpty} onClick={onFirstClick(edit.remove)}>
        {t('labels.view.remove')}
      </BarButton>
      <Button size="sm" className="ms-auto" onClick={onDone}>
        {t('labels.edit.done')}
      </Button>
    </SelectionBar>
  );
}
