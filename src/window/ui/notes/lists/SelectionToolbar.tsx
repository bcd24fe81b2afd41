import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../../shared/bridge/labelRecords.ts';
import { applyLabelLinks, useLabels } from '../../../labels/labelStore.ts';
import { useLabelFirstHint, useLabelUndoToast } from '../../../labels/labelToasts.ts';
import { useAttempt } from '../../../notes/useAttempt.ts';
import { Button } from '../../kit/controls/index.ts';
import { TagIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import { LabelDot } from '../../labels/LabelChip.tsx';

/** Stays at the top of a list while notes in it are picked. */
export function SelectionToolbar({ noteIds, onClear }: { noteIds: number[]; onClear(): void }) {
  const { t } = useTranslation();
  const labels = useLabels();
  const attempt = useAttempt();
  const offerHint = useLabelFirstHint();
  const offerUndo = useLabelUndoToast();

  async function labelWith({ id, name }: LabelItem): Promise<void> {
    const labeled = await attempt(applyLabelLinks(noteIds, id), 'labels.errors.couldNotSave');
    if (!labeled) return;
    onClear();
    offerHint();
    offerUndo(t('labels.toast.labeledMany', { count: noteIds.length, name }), labeled.previous);
  }

  return (
    <div
      role="toolbar"
      aria-label={t('labels.view.bulkToolbar')}
      className="kit-surface sticky top-2 z-10 flex items-center gap-2 p-1.5 ps-3"
    >
      <span className="flex-1 font-medium">{t('labels.view.selected', { count: noteIds.length })}</span>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="outline" size="sm" disabled={labels.length === 0}>
            <TagIcon size={14} />
            {t('labels.bulk.addLabel')}
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {labels.map((label) => (
            <DropdownMenuItem key={label.id} onSelect={() => labelWith(label)}>
              <LabelDot color={label.color} />
              {label.name}
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
      <Button variant="ghost" size="sm" onClick={onClear}>
        {t('labels.view.clear')}
      </Button>
    </div>
  );
}
