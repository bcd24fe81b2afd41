import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LIST_SEARCH_THRESHOLD } from '../../../../shared/config/apiEndpoints.ts';
import { classNames } from '../../kit/classNames.ts';
import { CheckIcon, ChevronDownIcon, CloseIcon, FindIcon, type Icon } from '../../kit/icons/index.ts';
import { stepAround, useOptionKeys } from '../../kit/keys/useOptionKeys.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/menus/index.ts';
import { foldSearchText } from '../search/searchSettings.ts';
import { SELECT_TRIGGER, SettingsButton } from '../shared/index.ts';
import { type LanguageOption, useLanguageOptions } from './languageOptions.ts';

const TRIGGERS = {
  settings: `kit-field kit-select ${SELECT_TRIGGER}`,
  field: 'kit-field kit-select',
  chip: 'settings-chip settings-focus border-dashed',
};

interface LanguageSelectorProps {
  value: string;
  onChange(code: string): void;
  /** Codes that are not offered. */
  without?: readonly string[];
  variant?: keyof typeof TRIGGERS;
  /** What a chip says, whatever its value. */
  placeholder?: string;
  icon?: Icon;
  ariaLabel: string;
  disabled?: boolean;
}

function LanguageList({
  value,
  options,
  onChange,
  ariaLabel,
}: Pick<LanguageSelectorProps, 'value' | 'onChange' | 'ariaLabel'> & { options: readonly LanguageOption[] }) {
  const { t } = useTranslation();
  const searchBox = useRef<HTMLInputElement>(null);
  const [search, setSearch] = useState('');
  const [highlight, setHighlight] = useState(0);
  const isSearchable = options.length > LIST_SEARCH_THRESHOLD;
  const wanted = foldSearchText(search.trim());
  const shown = options.filter((option) =>
    [option.label, option.value].some((text) => foldSearchText(text).includes(wanted)),
  );

  function searchFor(text: string): void {
    setSearch(text);
    setHighlight(0);
    searchBox.current?.focus();
  }

  const { listId, optionId, field } = useOptionKeys({
    count: shown.length,
    active: highlight,
    next: (key) => stepAround(key, highlight, shown.length),
    onMove: setHighlight,
    onChoose(index) {
      const option = shown[index];
      if (option) onChange(option.value);
    },
  });

  return (
    <>
      {isSearchable && (
        <div className="flex h-9 flex-none items-center gap-2 border-border-subtle border-b ps-3.5 pe-1.5">
          <FindIcon size={14} className="flex-none text-muted-foreground" />
          <input
            ref={searchBox}
            dir="auto"
            {...field}
            aria-label={t('languageSelector.searchPlaceholder')}
            placeholder={t('languageSelector.searchPlaceholder')}
            className="min-w-0 flex-1 outline-none placeholder:text-faint"
            value={search}
            onChange={(event) => searchFor(event.target.value)}
          />
          {search && (
            <SettingsButton
              square
              variant="ghost"
              aria-label={t('settingsView.search.clear')}
              onClick={() => searchFor('')}
            >
              <CloseIcon size={13} />
            </SettingsButton>
          )}
        </div>
      )}
      {shown.length === 0 && <p className="kit-note px-3.5 py-3">{t('languageSelector.noLanguagesFound')}</p>}
      <div
        id={listId}
        role="listbox"
        aria-label={ariaLabel}
        tabIndex={0}
        className="kit-menu min-h-0 outline-none empty:hidden"
        aria-activedescendant={field['aria-activedescendant']}
        onKeyDown={field.onKeyDown}
      >
        {shown.map((option, index) => (
          <button
            key={option.value}
            id={optionId(index)}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={option.value === value}
            data-highlighted={index === highlight || undefined}
            className="kit-row w-full text-start"
            onPointerMove={() => setHighlight(index)}
            onClick={() => onChange(option.value)}
          >
            {option.label}
            {option.value === value && <CheckIcon size={14} className="kit-row-end" />}
          </button>
        ))}
      </div>
    </>
  );
}

/** Picks a spoken language from a list that can be searched. */
export function LanguageSelector({
  value,
  onChange,
  without = [],
  variant = 'settings',
  placeholder,
  icon: TriggerIcon,
  ariaLabel,
  disabled,
}: LanguageSelectorProps) {
  const [isOpen, setOpen] = useState(false);
  const options = useLanguageOptions().filter((option) => !without.includes(option.value));
  const selected = options.find((option) => option.value === value);

  function choose(code: string): void {
    setOpen(false);
    onChange(code);
  }

  return (
    // Modal, or a dialog around it would keep the wheel from its list.
    <Popover modal open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        role="combobox"
        aria-haspopup="listbox"
        aria-label={ariaLabel}
        disabled={disabled}
        className={TRIGGERS[variant]}
        onKeyDown={(event) => event.key === 'ArrowDown' && setOpen(true)}
      >
        {TriggerIcon && <TriggerIcon size={14} />}
        {variant === 'chip' ? (
          placeholder
        ) : (
          <>
            <span className={classNames('me-auto', !selected && 'text-muted-foreground')}>
              {selected?.label ?? value}
            </span>
            <ChevronDownIcon size={14} />
          </>
        )}
      </PopoverTrigger>
      <PopoverContent
        aria-label={ariaLabel}
        align={variant === 'field' ? 'start' : 'end'}
        sideOffset={4}
        collisionPadding={8}
        className="flex max-h-[min(256px,var(--radix-popper-available-height))] w-(--radix-popper-anchor-width) min-w-60 flex-col overflow-clip p-0"
      >
        <LanguageList value={value} options={options} onChange={choose} ariaLabel={ariaLabel} />
      </PopoverContent>
    </Popover>
  );
}
