/*
 * Shows the notes that carry a label, with filters above and, in edit mode, a bar for the ticked
 * ones. The filters belong to the caller; the typed query passes through a short delay before it
 * reaches the list, whose rows in turn decide which details are loaded. The selection reaches the
 * rows only while editing.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { hasActiveLabelFilters, toLabelListFilters } from '../../../labels/page/labelFilters.ts';
import { useLabelNoteDetails } from '../../../labels/page/useLabelNoteDetails.ts';
import { useLabelNotesPage } from '../../../labels/page/useLabelNotesPage.ts';
import { useNoteSelection } from '../../../labels/page/useNoteSelection.ts';
import { TagIcon } from '../../kit/icons/index.ts';
import { useWindowEscape } from '../../kit/keys/useWindowKeys.ts';
import { LAYER } from '../../kit/layers.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { LoadMoreSentinel } from '../../notes/lists/LoadMoreSentinel.tsx';
import { type FilterProps, LabelFilterBar } from './LabelFilterBar.tsx';
import { LabelNoteList } from './LabelNoteList.tsx';
import { LabelSelectionBar } from './LabelSelectionBar.tsx';

const QUERY_SETTLES_MS = 200;

/**
 * Each change cancels the timer before it. Typing "a" at 0 ms and "ab" at 150 ms gives one new
 * value, "ab", at 350 ms. The first value counts at once.
 */
function useSettledQuery(typed: string): string {
  const [settled, setSettled] = useState(typed);
  useEffect(() => {
    const timer = setTimeout(setSettled, QUERY_SETTLES_MS, typed);
    return () => clearTimeout(timer);
  }, [typed]);
  return settled;
}

/** An Escape that no layer above the page has taken. */
function useEscape(onEscape: () => void): void {
  useWindowEscape(({ target }) => {
    // The target of a window event need not be an element, and closest exists on elements only.
    const isInLayer = target instanceof Element && target.closest(LAYER);
    if (!isInLayer) onEscape();
  });
}

export function LabeledTab({
  isEditing,
  onEditingDone,
  ...props
}: FilterProps & { isEditing: boolean; onEditingDone(): void }) {
  const { t } = useTranslation();
  const { label, filters } = props;
  const query = useSettledQuery(filters.query);
  // Just the query is delayed; the other filters take effect at once.
  const list = useLabelNotesPage(label.id, toLabelListFilters({ ...filters, query }));
  const { rows } = list;
  const details = useLabelNoteDetails(rows);
  const selection = useNoteSelection(isEditing ? list.filterKey : '');
  // Listens outside edit mode too, where ending the editing changes nothing.
  useEscape(onEditingDone);

  const hasNotes = label.applied_count > 0;
  // Blames the filters only if the label has notes at all; otherwise the text says that the label
  // is empty.
  const whyEmpty =
    hasNotes && hasActiveLabelFilters(filters)
      ? t('labels.filters.noMatches')
      : t('labels.view.emptyLabeled', { name: label.name });
  // Rows are undefined until the first answer, and then neither the list nor the empty card shows.
  // An empty array brings up the card.
  return (
    <div className="flex flex-col">
      {hasNotes && <LabelFilterBar {...props} shown={rows && list.total} />}
      {rows?.length === 0 && <EmptyStateCard icon={TagIcon} description={whyEmpty} />}
      {rows && <LabelNoteList notes={rows} details={details} selection={isEditing ? selection : null} />}
      <LoadMoreSentinel {...list.paging} />
      {isEditing && (
        <LabelSelectionBar label={label} list={list} selection={selection} onDone={onEditingDone} />
      )}
    </div>
  );
}
