/*
 * Draws notes grouped under date headings, as virtual rows with a checkbox each, and loads further
 * pages at the end. Headings and notes are flattened into one list of `Row`, since the virtual
 * list takes a single sequence with a height for each entry. The picked ids live in this
 * component; while at least one of them is in the list, the toolbar for labeling shows. An empty
 * list gives way to a text with the actions the caller allows.
 */
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NoteLabelLink } from '../../../../shared/bridge/labelRecords.ts';
import type { NoteListItem } from '../../../../shared/bridge/noteRecords.ts';
import { noteLabelKey } from '../../../../shared/notes/noteKind.ts';
import { noteWhen } from '../../../../shared/notes/noteWhen.ts';
import { noteChipSummary } from '../../../labels/labelChips.ts';
import { useLabelLinksForNotes, useLabelStore } from '../../../labels/labelStore.ts';
import { listedName } from '../../../notes/listedName.ts';
import type { Paging } from '../../../notes/pagedList.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button, Checkbox } from '../../kit/controls/index.ts';
import { formatRelativeTime } from '../../kit/dates/dateFormatting.ts';
import { groupItemsByDate } from '../../kit/dates/dateGrouping.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { LabelChipRow } from '../../labels/LabelChip.tsx';
import { noteIconOf } from '../noteIcons.ts';
import { LoadMoreSentinel } from './LoadMoreSentinel.tsx';
import { SelectionToolbar } from './SelectionToolbar.tsx';
import './lists.css';

interface NoteListProps {
  notes: readonly NoteListItem[];
  paging: Paging;
  /**
   * Without it the empty list shows a general text.
   */
  emptyLabel?: string;
  onOpenNote(note: NoteListItem): void;
  /**
   * Leaving out this or `onAddExisting` leaves out its button in the empty list.
   */
  onNewNote?: (() => void) | undefined;
  onAddExisting?: (() => void) | undefined;
}

/** A note, or without one the heading of a group, whose text is its key. */
type Row = { key: string; note?: NoteListItem };

/**
 * In pixels, for a layout worked out before the rows are drawn. A change to a row's height in the
 * styles has to be made here as well.
 */
const heightOf = ({ note }: Row) => (note ? 40 : 42);

function EmptyList({
  emptyLabel,
  onNewNote,
  onAddExisting,
}: Pick<NoteListProps, 'emptyLabel' | 'onNewNote' | 'onAddExisting'>) {
  const { t } = useTranslation();
  // With neither action the inner div has no children, and `empty:hidden` takes it away along with
  // the gap.
  return (
    <div className="kit-empty gap-4">
      <p>{emptyLabel ?? t('notes.overview.list.empty')}</p>
      <div className="flex gap-2 empty:hidden">
        {onNewNote && (
          <Button size="sm" onClick={onFirstClick(onNewNote)}>
            {t('notes.empty.createNote')}
          </Button>
        )}
        {onAddExisting && (
          <Button size="sm" variant="outline" onClick={onAddExisting}>
            {t('notes.addToFolder.addExisting')}
          </Button>
        )}
      </div>
    </div>
  );
}

function NoteButton({
  note,
  links,
  onOpen,
}: {
  note: NoteListItem;
  /**
   * Undefined when the store has no entry for this note.
   */
  links: NoteLabelLink[] | undefined;
  onOpen(): void;
}) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // The capital letter matters: JSX takes a lowercase name for an HTML element.
  const NoteIcon = noteIconOf(note);
  return (
    <button
      type="button"
      className="kit-focusable flex size-full items-center gap-3 rounded-[inherit] px-3 text-start"
      onClick={onOpen}
    >
      <NoteIcon size={16} className="flex-none text-muted-foreground" />
      <bdi className="truncate font-medium text-[13.5px]">{listedName(note, t)}</bdi>
      <LabelChipRow {...noteChipSummary(links)} className="@max-sm:hidden max-w-[45%] flex-none" />
      <span className="ms-auto @max-sm:hidden flex-none text-muted-foreground text-xs">
        {t(noteLabelKey('kind', note))}
      </span>
      <span className="@max-sm:ms-auto @sm:min-w-18 flex-none text-end text-muted-foreground text-xs tabular-nums">
        {formatRelativeTime(noteWhen(note), t, locale)}
      </span>
    </button>
  );
}

/** Notes by their age. Several can be picked, to be labeled at once. */
export function NoteList({ notes, paging, onOpenNote, ...whenEmpty }: NoteListProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // May hold ids that are no longer in `notes`; `selected` below is what counts.
  const [picked, setPicked] = useState<ReadonlySet<number>>(new Set());
  // The same array as long as `notes` is the same, so the label hook is not handed a new one on
  // each render.
  const ids = useMemo(() => notes.map(({ id }) => id), [notes]);
  const linksByNote = useLabelLinksForNotes(ids);
  // The checkboxes wait for the labels, as labeling is what a pick is for.
  const canLabel = useLabelStore(({ loaded }) => loaded);
  // Each group becomes its heading followed by its notes: a group "Today" with the notes 7 and 5
  // gives the keys "Today", "7", "5". Keys have to be unique over the whole list, headings
  // included.
  const rows = useMemo(
    () =>
      groupItemsByDate(notes, noteWhen, t, { olderByMonth: true, locale }).flatMap(
        ({ label, items }): Row[] => [
          { key: label },
          ...items.map((note) => ({ key: String(note.id), note })),
        ],
      ),
    [notes, t, locale],
  );
  // Has to come after the hooks, or their number would change once the first note arrives.
  // `whenEmpty` holds just the three props that `EmptyList` takes.
  if (notes.length === 0) return <EmptyList {...whenEmpty} />;

  // In the order of the list, and without ids that have left it: picked 3 and 9 in a list of 9 and
  // 5 give only 9. The toolbar therefore labels nothing that is not listed.
  const selected = ids.filter((id) => picked.has(id));
  // Starts from `selected`, not from `picked`, so ids that have left the list are dropped with the
  // next click. With 9 selected, a click on 5 gives 9 and 5, and one more on 9 leaves 5. A new Set
  // is needed, as React compares by identity.
  const toggle = (id: number) =>
    setPicked(new Set(picked.has(id) ? selected.filter((other) => other !== id) : [...selected, id]));
  return (
    <div className="flex flex-col gap-2">
      <VirtualRows rows={rows} heightOf={heightOf}>
        {({ key, note }) =>
          note ? (
            <div className="notes-list-row" data-selecting={selected.length > 0 || undefined}>
              {canLabel && (
                <Checkbox
                  aria-label={t('labels.view.select', { title: listedName(note, t) })}
                  checked={picked.has(note.id)}
                  onChange={() => toggle(note.id)}
                />
              )}
              <NoteButton note={note} links={linksByNote[note.id]} onOpen={() => onOpenNote(note)} />
            </div>
          ) : (
            <h2 className="kit-eyebrow px-3 pt-5">{key}</h2>
          )
        }
      </VirtualRows>
      <LoadMoreSentinel {...paging} />
      {selected.length > 0 && <SelectionToolbar noteIds={selected} onClear={() => setPicked(new Set())} />}
    </div>
  );
}
