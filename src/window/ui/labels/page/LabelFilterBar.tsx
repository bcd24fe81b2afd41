/*
 * Draws the filters above a label's notes and sends each change upwards as a patch. The filter
 * values come in through `filters` and are not copied here; local state covers just the person
 * popover and the text typed in it. The person picker, the date menu and the custom range get the
 * same props and each send their own fields. While a filter is active, a line below tells how many
 * notes pass and offers to clear them all.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem, LabelPerson } from '../../../../shared/bridge/labelRecords.ts';
import {
  DEFAULT_LABEL_FILTERS,
  hasActiveLabelFilters,
  LABEL_DATE_RANGES,
  type LabelDateRange,
  type LabelViewFilters,
} from '../../../labels/page/labelFilters.ts';
import { Button, Input } from '../../kit/controls/index.ts';
import { CalendarPageIcon, CheckIcon, UserIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
  OptionSearch,
  Popover,
  PopoverContent,
  PopoverTrigger,
} from '../../kit/menus/index.ts';
import { LabelFilterChip } from '../LabelFilterChip.tsx';

/**
 * Controls send only the fields they change, so the receiver has to merge the patch into the
 * filters it holds. Taking the patch for the full set would lose the others.
 */
export interface FilterProps {
  label: LabelItem;
  people: readonly LabelPerson[];
  filters: LabelViewFilters;
  onFiltersChange(patch: Partial<LabelViewFilters>): void;
}

function PersonSearch({
  people,
  chosen,
  onChoose,
}: Pick<FilterProps, 'people'> & { chosen: string | null; onChoose(key: string): void }) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  // Matches any part of the text, without regard to case or to spaces around the query: " Ann "
  // finds "Joanna". A null text matches nothing, while an empty query matches every text there is,
  // so the list starts out full.
  const holdsQuery = (text: string | null) => text?.toLowerCase().includes(query.trim().toLowerCase());
  const options = people
    .filter(({ name, email }) => holdsQuery(name) || holdsQuery(email))
    .map(({ key, name, count }) => ({
      key,
      checked: key === chosen,
      // Hands over the key alone; closing the popover is left to the parent's `choose`.
      choose: () => onChoose(key),
      content: (
        <>
          <bdi className="truncate">{name}</bdi>
          {key === chosen && <CheckIcon size={14} />}
          <span className="kit-row-end text-muted-foreground text-xs tabular-nums">{count}</span>
        </>
      ),
    }));
  return (
    <OptionSearch
      query={query}
      onQueryChange={setQuery}
      options={options}
      fieldLabel={t('labels.filters.findPerson')}
      listLabel={t('labels.summary.people')}
      emptyText={t('labels.filters.noPeople')}
    />
  );
}

function LabelPersonPicker({ people, filters: { person }, onFiltersChange }: FilterProps) {
  const { t } = useTranslation();
  const [isOpen, setIsOpen] = useState(false);
  // The filter stores a person's key, so the name for the chip has to be looked up among `people`.
  const name = people.find(({ key }) => key === person)?.name;
  // Closes the popover along with the choice. Null lifts the filter and comes from the button
  // under the list, which is there only while a person is chosen.
  const choose = (key: string | null) => {
    setIsOpen(false);
    onFiltersChange({ person: key });
  };
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <LabelFilterChip
          active={person !== null}
          aria-description={name ? t('labels.filters.personChosen', { name }) : t('labels.filters.person')}
        >
          <UserIcon size={13} />
          <bdi className="max-w-36 truncate">{name ?? t('labels.filters.anyone')}</bdi>
        </LabelFilterChip>
      </PopoverTrigger>
      <PopoverContent aria-label={t('labels.filters.person')} className="w-64 p-1.5">
        <PersonSearch people={people} chosen={person} onChoose={choose} />
        {person !== null && (
          <Button size="sm" variant="ghost" className="mt-1 w-full" onClick={() => choose(null)}>
            {t('labels.filters.anyone')}
          </Button>
        )}
      </PopoverContent>
    </Popover>
  );
}

/**
 * The entries and their order come from `LABEL_DATE_RANGES`, so a range added there shows up here.
 * The radio group hands back a plain string; the cast holds because each item's value is a key of
 * that table. Picking `custom` makes the two date fields appear in the bar.
 */
function DateRangeMenu({ filters: { range }, onFiltersChange }: FilterProps) {
  const { t } = useTranslation();
  const title = t(LABEL_DATE_RANGES[range]);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <LabelFilterChip active={range !== 'all'} aria-label={t('labels.filters.dateAria', { range: title })}>
          <CalendarPageIcon size={13} />
          {title}
        </LabelFilterChip>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        <DropdownMenuRadioGroup
          value={range}
          onValueChange={(chosen) => onFiltersChange({ range: chosen as LabelDateRange })}
        >
          {Object.entries(LABEL_DATE_RANGES).map(([value, text]) => (
            <DropdownMenuRadioItem key={value} value={value}>
              {t(text)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function CustomRange({ filters, onFiltersChange }: FilterProps) {
  const { t } = useTranslation();
  // `end` names the filter field both to read and to write. A date input needs a string, so null
  // is shown as an empty one, and an emptied field is stored as null again.
  const day = (end: 'from' | 'to', text: string, limit: { min?: string; max?: string }) => (
    // biome-ignore lint/a11y/noLabelWithoutControl: the kit's field is an input
    <label className="flex items-center gap-2 text-muted-foreground text-xs">
      {text}
      <Input
        type="date"
        value={filters[end] ?? ''}
        className="h-7.5 w-auto text-xs"
        onChange={({ target }) => onFiltersChange({ [end]: target.value || null })}
        {...limit}
      />
    </label>
  );
  // Each day bounds the other in the browser's date picker: with `from` on the 10th, the second
  // field has the 10th as its `min`. A day that is not set becomes undefined, which leaves the
  // attribute out and the field unbounded.
  return (
    <div className="flex flex-wrap gap-x-4 gap-y-1.5 px-1">
      {day('from', t('labels.filters.from'), { max: filters.to ?? undefined })}
      {day('to', t('labels.filters.to'), { min: filters.from ?? undefined })}
    </div>
  );
}

/** `shown` is how many notes pass; null while they are counted. */
export function LabelFilterBar({ shown, ...props }: FilterProps & { shown: number | null }) {
  const { t } = useTranslation();
  const { label, filters, onFiltersChange } = props;
  // Used as placeholder and as accessible name, because the placeholder vanishes once something is
  // typed.
  const search = t('labels.filters.search', { name: label.name });
  // Works for the boolean filters. With `openActions` on, a click sends `{ openActions: false }`
  // and leaves `unnamed` out of the patch. The state is given twice, as a check for the eye and as
  // `aria-pressed` for screen readers.
  const toggle = (flag: 'openActions' | 'unnamed', text: string) => (
    <LabelFilterChip
      active={filters[flag]}
      aria-pressed={filters[flag]}
      onClick={() => onFiltersChange({ [flag]: !filters[flag] })}
    >
      {filters[flag] && <CheckIcon size={13} />}
      {text}
    </LabelFilterChip>
  );
  // `shown` is compared with null and not tested for truth, because 0 is a real result: with 12
  // labeled notes and none passing, the line is built from count 0 and total 12. Clearing goes
  // through the same callback as any other change, with the defaults as the patch.
  return (
    <search aria-label={t('labels.filters.aria', { name: label.name })} className="mb-2 grid gap-2">
      <div className="flex flex-wrap gap-1.5">
        <Input
          dir="auto"
          aria-label={search}
          placeholder={search}
          value={filters.query}
          className="h-7.5 w-40 flex-auto rounded-lg"
          onChange={({ target }) => onFiltersChange({ query: target.value })}
        />
        <LabelPersonPicker {...props} />
        <DateRangeMenu {...props} />
        {toggle('openActions', t('labels.filters.hasOpenActions'))}
        {toggle('unnamed', t('labels.filters.unnamedVoices'))}
      </div>
      {filters.range === 'custom' && <CustomRange {...props} />}
      {hasActiveLabelFilters(filters) && (
        <div className="flex items-center gap-1 px-1">
          <p aria-live="polite" className="text-muted-foreground text-xs">
            {shown === null
              ? t('labels.filters.counting')
              : t('labels.filters.results', { count: shown, total: label.applied_count })}
          </p>
          <Button
            size="sm"
            variant="ghost"
            className="h-6"
            onClick={() => onFiltersChange(DEFAULT_LABEL_FILTERS)}
          >
            {t('labels.filters.clear')}
          </Button>
        </div>
      )}
    </search>
  );
}
