/*
 * Shows how many notes are picked, with a label picker and a button to clear the picks. A picked
 * label is linked to all of them in one write; if that succeeds, the selection is cleared and
 * toasts follow. The selection itself belongs to the list, which passes the ids in and clears them
 * through `onClear`.
 */
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../../shared/bridge/labelRecords.ts';
import { applyLabelLinks } from '../../../labels/labelStore.ts';
import { useLabelFirstHint, useLabelUndoToast } from '../../../labels/labelToasts.ts';
import { useLabelWrites } from '../../../labels/useLabelWrites.ts';
import { Button } from '../../kit/controls/index.ts';
import { TagIcon } from '../../kit/icons/index.ts';
import { LabelPickerPopover } from '../../labels/LabelPicker.tsx';
import { SelectionBar } from '../../labels/SelectionBar.tsx';

/** Labels the notes that are picked in a list. */
export function SelectionToolbar({ noteIds, onClear }: { noteIds: number[]; onClear(): void }) {
  const { t } = useTranslation();
  const { save } = useLabelWrites();
  const offerHint = useLabelFirstHint();
  const offerUndo = useLabelUndoToast();

  async function labelWith({ id, name }: LabelItem): Promise<void> {
    // The result carries the links as they were before, which the undo needs.
    const labeled = await save(applyLabelLinks(noteIds, id));
    // Without a result the picks stay, so the same notes can be tried again.
    if (!labeled) return;
    // The list may take this toolbar away now. The count below is still right, since `noteIds` is
    // the array from the render that made this handler.
    onClear();
    offerHint();
    offerUndo(t('labels.toast.labeledMany', { count: noteIds.length, name }), labeled.previous);
  }

  return (
    <SelectionBar count={noteIds.length}>
      <LabelPickerPopover onPick={labelWith}>
        <Button variant="outline" size="sm">
          <TagIcon size={14} />
          {t('labels.bulk.addLabel')}
        </Button>
      </LabelPickerPopover>
      <Button variant="ghost" size="sm" onClick={onClear}>
        {t('labels.view.clear')}
      </Button>
    </SelectionBar>
  );
}
