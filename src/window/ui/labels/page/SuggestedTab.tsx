/*
 * Lists the notes that are suggested for one label, and confirms or dismisses them one at a time
 * or many at once. The tab asks the bridge for the notes in the suggested state and shares one
 * selection and one bulk edit with all its rows. Row buttons pass a list of one id to that edit,
 * while the bar at the end passes the selected ids, so both ways lead through the same two calls.
 * The bar is there only while a listed note is selected.
 */
import { useCallback, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem, LabelNoteItem } from '../../../../shared/bridge/labelRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { formatReasonList } from '../../../labels/labelReasons.ts';
import { useBulkEdit } from '../../../labels/page/useBulkEdit.ts';
import { type NoteSelection, useNoteSelection } from '../../../labels/page/useNoteSelection.ts';
import { useLabelAnswer } from '../../../labels/useLabelAnswer.ts';
import { openNoteInTree } from '../../../notes/store/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button, Checkbox, IconButton } from '../../kit/controls/index.ts';
import { formatRelativeTime } from '../../kit/dates/dateFormatting.ts';
import { CheckIcon, CloseIcon, SparklesIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { noteIconOf } from '../../notes/noteIcons.ts';
import { SelectionBar } from '../SelectionBar.tsx';

interface SuggestionRowProps {
  note: LabelNoteItem;
  selection: NoteSelection;
  edit: ReturnType<typeof useBulkEdit>;
}

/**
 * Kept outside the component so that the hook is given the same array with each render.
 */
const NONE: LabelNoteItem[] = [];
/**
 * Every row gets the same height, whatever its content: the title and the reasons are each cut to
 * one line, so a long text cannot make a row grow. A second line of reasons would need another
 * number here.
 */
const heightOf = () => 56;

/**
 * The checkbox changes only the shared selection, and the middle button opens the note. The two
 * icons act on this note alone, even while others are selected.
 */
function LabelSuggestionRow({ note, selection, edit }: SuggestionRowProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const NoteIcon = noteIconOf(note);
  const title = note.title || t('notes.list.untitled');
  return (
    <div className="label-row items-center gap-3 pe-2">
      <Checkbox
        aria-label={t('labels.view.select', { title })}
        checked={selection.ids.has(note.id)}
        onChange={() => selection.toggle(note.id)}
      />
      <NoteIcon size={16} className="flex-none text-muted-foreground" />
      <button
        type="button"
        className="kit-focusable h-full min-w-0 flex-1 rounded-md text-start"
        onClick={() => openNoteInTree(note)}
      >
        <bdi className="block w-fit max-w-full truncate font-medium text-[13.5px]">{title}</bdi>
        <span className="block truncate text-muted-foreground text-xs">
          {formatReasonList(note.link.reason?.signals ?? [], t)}
        </span>
      </button>
      <span className="flex-none text-muted-foreground text-xs tabular-nums">
        {formatRelativeTime(note.created_at, t, locale)}
      </span>
      <span className="flex">
        <IconButton
          label={t('labels.view.confirmOne', { title })}
          onClick={onFirstClick(() => edit.confirm([note.id]))}
        >
          <CheckIcon size={15} />
        </IconButton>
        <IconButton
          label={t('labels.view.dismissOne', { title })}
          onClick={onFirstClick(() => edit.dismiss([note.id]))}
        >
          <CloseIcon size={15} />
        </IconButton>
      </span>
    </div>
  );
}

export function SuggestedTab({ label }: { label: LabelItem }) {
  const { t } = useTranslation();
  const { id } = label;
  // A new function only when the label's id changes, not when the label object is replaced by one
  // with the same id.
  const ask = useCallback(() => bridge.getLabelNotes(id, { state: 'suggested' }), [id]);
  // The setter is left out because the tab never edits the list itself; it shows what the hook
  // returns.
  const [notes] = useLabelAnswer(ask, NONE);
  // Ticking a box renders the tab again but leaves notes alone, so the memo hands the same rows to
  // the virtual list. Before the answer it gives an empty array, since the hook has to run ahead
  // of the early returns.
  const rows = useMemo(() => notes?.map((note) => ({ key: String(note.id), note })) ?? [], [notes]);
  const selection = useNoteSelection();
  const edit = useBulkEdit(label, selection);
  // The returns come after the last hook, because React needs the same hooks in the same order on
  // every render. No answer yet shows nothing; an empty answer shows the card.
  if (!notes) return null;
  if (notes.length === 0)
    return <EmptyStateCard icon={SparklesIcon} description={t('labels.view.emptySuggested')} />;

  const listed = notes.map((note) => note.id);
  // Counts only what is still listed. With notes 4, 5 and 6 listed and 5 and 9 in the selection,
  // this gives [5]: the bar says 1, and its buttons leave note 9 alone.
  const selected = listed.filter((noteId) => selection.ids.has(noteId));
  // The list has at least one note here, as the empty one returned above; otherwise 0 === 0 would
  // tick the box. When all are selected, the box clears the selection, and in any other case, a
  // partial one too, it selects the whole list.
  const hasAll = selected.length === listed.length;
  return (
    <>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox is an input */}
      <label className="flex h-8 w-fit items-center gap-3 px-3 text-muted-foreground text-xs">
        <Checkbox checked={hasAll} onChange={() => selection.set(hasAll ? [] : listed)} />
        {t('labels.view.selectAll')}
      </label>
      <VirtualRows rows={rows} heightOf={heightOf}>
        {({ note }) => <LabelSuggestionRow note={note} selection={selection} edit={edit} />}
      </VirtualRows>
      {selected.length > 0 && (
        <SelectionBar count={selected.length}>
          <Button size="sm" onClick={onFirstClick(() => edit.confirm(selected))}>
            {t('labels.view.confirm')}
          </Button>
          <Button size="sm" variant="outline" onClick={onFirstClick(() => edit.dismiss(selected))}>
            {t('labels.view.dismiss')}
          </Button>
          <Button size="sm" variant="ghost" onClick={selection.clear}>
            {t('labels.view.clear')}
          </Button>
        </SelectionBar>
      )}
    </>
  );
}
