import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { LABEL_COLORS, type LabelItem } from '../../../shared/bridge/labelRecords.ts';
import { LABEL_COLOR_KEYS } from '../../labels/labelChips.ts';
import { useLabels } from '../../labels/labelStore.ts';
import type { LabelActions } from '../../labels/useLabelActions.ts';
import {
  ArrowRightIcon,
  KnowledgeSpaceIcon,
  PencilIcon,
  SparklesIcon,
  TrashIcon,
} from '../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../kit/menus/index.ts';
import { LabelDot } from './LabelChip.tsx';

interface LabelMenuItemsProps {
  label: LabelItem;
  actions: LabelActions;
  /** Renames in place of the editor. */
  onRename?(): void;
  onReview?(): void;
}

function ColorMenu({ label, actions }: LabelMenuItemsProps) {
  const { t } = useTranslation();
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>
        <LabelDot color={label.color} size={10} className="mx-0.5" />
        {t('labels.color')}
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent>
        {LABEL_COLORS.map((color) => (
          <DropdownMenuCheckboxItem
            key={color}
            checked={color === label.color}
            onSelect={() => actions.setColor(label, color)}
          >
            <LabelDot color={color} size={10} />
            {t(LABEL_COLOR_KEYS[color])}
          </DropdownMenuCheckboxItem>
        ))}
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

function MergeMenu({ label, actions }: LabelMenuItemsProps) {
  const { t } = useTranslation();
  const others = useLabels().filter(({ id }) => id !== label.id);
  if (others.length === 0) return null;
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>
        <ArrowRightIcon size={14} className="rtl:rotate-180" />
        {t('labels.menu.mergeInto')}
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent className="max-h-64 max-w-64">
        {others.map((target) => (
          <DropdownMenuItem key={target.id} onSelect={() => actions.requestMerge(label, target)}>
            <LabelDot color={target.color} />
            <bdi className="truncate">{target.name}</bdi>
          </DropdownMenuItem>
        ))}
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

function LabelMenuItems({ label, actions, onRename, onReview }: LabelMenuItemsProps) {
  const { t } = useTranslation();
  const { suggested_count: count, kb_space: space } = label;
  return (
    <>
      {onReview && count > 0 && (
        <>
          <DropdownMenuItem onSelect={onReview}>
            <SparklesIcon size={14} />
            {t('labels.menu.review', { count })}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
        </>
      )}
      <DropdownMenuItem onSelect={onRename ?? (() => actions.openDetails(label))}>
        <PencilIcon size={14} />
        {t('labels.menu.rename')}
      </DropdownMenuItem>
      <ColorMenu label={label} actions={actions} />
      <DropdownMenuCheckboxItem
        checked={label.auto_apply}
        onCheckedChange={(isOn) => actions.setAutoApply(label, isOn)}
      >
        {t('labels.menu.autoApply')}
      </DropdownMenuCheckboxItem>
      <DropdownMenuItem onSelect={() => actions.openDetails(label, 'kbSpace')}>
        <KnowledgeSpaceIcon size={14} />
        <span className="truncate">
          {space ? t('labels.menu.spaceSet', { space }) : t('labels.menu.space')}
        </span>
      </DropdownMenuItem>
      <MergeMenu label={label} actions={actions} />
      <DropdownMenuSeparator />
      <DropdownMenuItem className="kit-row-destructive" onSelect={() => actions.requestDelete(label)}>
        <TrashIcon size={14} />
        {t('labels.menu.delete')}
      </DropdownMenuItem>
    </>
  );
}

/** Opens a label's menu from the button within. */
export const LabelMenu = ({
  children,
  align = 'end',
  ...items
}: LabelMenuItemsProps & { children: ReactNode; align?: 'start' | 'end' }) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
    <DropdownMenuContent align={align} className="min-w-56 max-w-80">
      <LabelMenuItems {...items} />
    </DropdownMenuContent>
  </DropdownMenu>
);
