/*
 * Finds a label by name or makes a new one, inline or inside a popover. `buildLabelPickerOptions`
 * turns the labels and the query into tagged entries, which become rows for `OptionSearch`.
 * Choosing a row calls `onChosen` first and `onPick` after it; for a new label, `onPick` waits
 * until the write has given the label back. The color picker under the list shares its state with
 * the create row, so the dot in that row shows the color that will be sent.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../shared/bridge/labelRecords.ts';
import { pickLeastUsedColor } from '../../../shared/labels/labelColors.ts';
import { MAX_NAME_LENGTH } from '../../../shared/labels/labelLimits.ts';
import { buildLabelPickerOptions } from '../../labels/labelPickerOptions.ts';
import { useLabels } from '../../labels/labelStore.ts';
import { useLabelWrites } from '../../labels/useLabelWrites.ts';
import { CheckIcon, PlusIcon } from '../kit/icons/index.ts';
import {
  OptionSearch,
  Popover,
  PopoverContent,
  PopoverTrigger,
  type SearchOption,
} from '../kit/menus/index.ts';
import { LabelDot } from './LabelChip.tsx';
import { LabelColorPicker } from './LabelColorPicker.tsx';

/**
 * `wasAttached` lets the caller tell a removal from an addition, since rows that are already
 * attached can be picked as well. The picker itself changes nothing on the note.
 */
interface LabelChoice {
  /** Those that the note carries already. */
  attachedIds?: readonly number[];
  /** A label that is not offered. */
  exceptId?: number;
  /** A new label comes here too, once it is made. */
  onPick(label: LabelItem, wasAttached: boolean): unknown;
}

/**
 * The check gives way to the word for removal while the row is highlighted. That relies on the
 * `group` class and the `data-highlighted` attribute which `OptionSearch` puts on the row. Screen
 * readers get the `sr-only` text in place of the visible word.
 */
function AttachedMark() {
  const { t } = useTranslation();
  return (
    <span className="kit-row-end flex flex-none text-muted-foreground text-xs">
      <CheckIcon size={14} className="group-data-highlighted:hidden" />
      <span aria-hidden="true" className="hidden group-data-highlighted:inline">
        {t('labels.combobox.remove')}
      </span>
      <span className="sr-only">{t('labels.combobox.attachedSr')}</span>
    </span>
  );
}

/** Finds a label or makes one. `onChosen` is called at once, whatever comes of the choice. */
export function LabelPicker({ attachedIds, exceptId, onPick, onChosen }: LabelChoice & { onChosen(): void }) {
  const { t } = useTranslation();
  const labels = useLabels();
  const { create } = useLabelWrites();
  const [query, setQuery] = useState('');
  // The function form runs on mount only, so the color stays put until the user picks another,
  // even if the labels change meanwhile.
  const [color, setColor] = useState(() => pickLeastUsedColor(labels));
  const found = buildLabelPickerOptions(labels, query, attachedIds);

  const labelOption = (label: LabelItem, attached: boolean): SearchOption => ({
    key: label.id,
    checked: attached,
    content: (
      <>
        <LabelDot color={label.color} />
        <bdi className="truncate">{label.name}</bdi>
        {attached && <AttachedMark />}
      </>
    ),
    choose() {
      onChosen();
      onPick(label, attached);
    },
  });

  const createOption = (name: string): SearchOption => ({
    key: 'create',
    content: (
      <>
        <PlusIcon size={13} />
        <LabelDot color={color} />
        <span className="truncate">{t('labels.combobox.create', { name })}</span>
      </>
    ),
    // Clearing the query cannot touch `name`, which the closure holds. `onChosen` may close the
    // picker before `create` answers, and `onPick` still runs then. If no label comes back,
    // nothing is picked.
    async choose() {
      setQuery('');
      onChosen();
      const label = await create(name, color);
      if (label) onPick(label, false);
    },
  });

  // The color row depends on the create entry being the last of `found`; placed elsewhere in the
  // list, it would still get a row but no color choice.
  return (
    <div>
      <OptionSearch
        query={query}
        onQueryChange={setQuery}
        options={found.flatMap((option) => {
          // An empty array makes `flatMap` drop the entry: with `exceptId` 3 and labels 2, 3 and
          // 4, rows remain for 2 and 4.
          if (option.kind === 'create') return createOption(option.name);
          return option.label.id === exceptId ? [] : labelOption(option.label, option.attached);
        })}
        fieldLabel={t('labels.combobox.label')}
        listLabel={t('labels.combobox.listLabel')}
        emptyText={t('labels.combobox.empty')}
        maxLength={MAX_NAME_LENGTH}
      />
      {found.at(-1)?.kind === 'create' && (
        <div className="mt-1 grid gap-1 border-border-subtle border-t px-1.5 pt-2 pb-0.5">
          <span className="px-1 text-muted-foreground text-xs">{t('labels.combobox.newColor')}</span>
          <LabelColorPicker value={color} onChange={setColor} />
        </div>
      )}
    </div>
  );
}

/** Opens the picker from the button within. */
export function LabelPickerPopover({ children, ...choice }: LabelChoice & { children: ReactNode }) {
  // The open state is held here so that `onChosen` can close the popover at once, while a new
  // label is still being written.
  const { t } = useTranslation();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent aria-label={t('labels.combobox.listLabel')} collisionPadding={8} className="w-64 p-1.5">
        <LabelPicker {...choice} onChosen={() => setIsOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}
