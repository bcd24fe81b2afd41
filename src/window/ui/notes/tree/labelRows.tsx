import { useTranslation } from 'react-i18next';
import { MAX_NAME_LENGTH } from '../../../../shared/labels/labelLimits.ts';
import { setLabelsSectionOpen } from '../../../labels/labelStore.ts';
import { openLabelPane } from '../../../notes/store/index.ts';
import {
  LABELS_KEY,
  type LabelOfferRow,
  type LabelRow,
  type LabelsRow,
  labelRowKey,
} from '../../../notes/tree/treeRows.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { CalendarPageIcon, MoreIcon, PlusIcon, TagIcon } from '../../kit/icons/index.ts';
import { LabelDot } from '../../labels/LabelChip.tsx';
import { LabelMenu } from '../../labels/LabelMenu.tsx';
import { SectionHeading } from './SectionHeading.tsx';
import { NameRow, RowButton, type RowProps, TreeItem } from './TreeItem.tsx';

export function LabelsHeading({ row, tree }: RowProps<LabelsRow>) {
  const { t } = useTranslation();
  return (
    <SectionHeading
      row={row}
      tree={tree}
      title={t('labels.tree.section')}
      icon={TagIcon}
      onToggle={() => setLabelsSectionOpen(!row.isExpanded)}
      addition={t('labels.tree.newLabel')}
      onAdd={tree.labels.startNaming}
    />
  );
}

export function NewLabelItemRow({ tree }: RowProps) {
  const { t } = useTranslation();
  return (
    <NameRow
      label={t('labels.tree.newLabel')}
      placeholder={t('labels.tree.namePlaceholder')}
      maxLength={MAX_NAME_LENGTH}
      onDone={async (name, by) => {
        const label = await tree.labels.endNaming(name);
        if (by === 'key') tree.focusRow(label ? labelRowKey(label.id) : LABELS_KEY);
      }}
    />
  );
}

export function LabelOfferItemRow({ row, tree }: RowProps<LabelOfferRow>) {
  const { t } = useTranslation();
  const [Sign, text] =
    row.offer === 'create'
      ? [PlusIcon, t('labels.tree.create')]
      : [CalendarPageIcon, t('labels.tree.fromCalendar')];
  return (
    <TreeItem row={row} tree={tree} title={text} className="text-muted-foreground text-xs">
      <Sign size={15} />
      <span className="truncate">{text}</span>
    </TreeItem>
  );
}

export function LabelItemRow({ row, tree }: RowProps<LabelRow>) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { key, label } = row;
  const { name, applied_count: applied, suggested_count: pending } = label;
  const { actions, dropLabelId, dropHandlers } = tree.labels;
  const review = () => openLabelPane({ kind: 'review', labelId: label.id });

  if (tree.renamingKey === key) {
    const rename = (text: string | null, by: 'key' | 'blur') => {
      tree.setRenamingKey(null);
      if (by === 'key') tree.focusRow(key);
      void actions.rename(label, text ?? '');
    };
    return (
      <NameRow
        label={t('labels.menu.rename')}
        defaultValue={name}
        maxLength={MAX_NAME_LENGTH}
        onDone={rename}
      />
    );
  }
  const isTarget = dropLabelId === label.id;
  const spoken = [
    name,
    t('notes.spaces.noteCount', { count: applied }),
    pending > 0 && t('labels.tree.pendingSr', { count: pending }),
  ];
  return (
    <TreeItem
      row={row}
      tree={tree}
      title={name}
      aria-label={spoken.filter(Boolean).join(', ')}
      data-drop={isTarget ? 'over' : undefined}
      className="notes-tree-label"
      {...dropHandlers(label)}
      actions={
        <LabelMenu
          label={label}
          actions={actions}
          align="start"
          onRename={() => tree.setRenamingKey(key)}
          onReview={review}
        >
          <RowButton label={t('labels.tree.actions', { name })}>
            <MoreIcon size={14} />
          </RowButton>
        </LabelMenu>
      }
    >
      <LabelDot color={label.color} size={9} className="mx-[3px]" />
      <span className="me-auto flex min-w-0">
        <bdi className="truncate">{name}</bdi>
      </span>
      {isTarget && (
        <span className="me-1 flex-none text-muted-foreground text-xs">{t('labels.tree.dropHint')}</span>
      )}
      {!isTarget && pending > 0 && (
        <button
          type="button"
          tabIndex={-1}
          aria-hidden="true"
          title={t('labels.tree.reviewTitle', { count: pending })}
          className="notes-tree-pending"
          onClick={(event) => {
            event.stopPropagation();
            review();
          }}
        >
          {pending.toLocaleString(locale)}
        </button>
      )}
      {!isTarget && <span className="notes-tree-count">{applied > 0 && applied.toLocaleString(locale)}</span>}
    </TreeItem>
  );
}
