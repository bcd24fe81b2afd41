/*
 * Draws a label's notes as a virtual list that works from the keyboard. Notes and their separately
 * loaded details are joined into rows, whose height is computed from the data instead of measured.
 * One index says which row can be reached with Tab; arrow keys, Home and End move it, and an
 * effect then moves the real focus. With a selection the rows act as checkboxes, without one they
 * open their note.
 */
import { type ComponentProps, type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelListItem, LabelNoteDetails } from '../../../../shared/bridge/labelRecords.ts';
import { clamp } from '../../../../shared/clamp.ts';
import { formatDurationLabel } from '../../../../shared/meetings/view/meetingTimes.ts';
import { isUnconfirmed } from '../../../labels/labelChips.ts';
import { formatStoredTime } from '../../../labels/page/labelSummary.ts';
import type { DetailsByNote } from '../../../labels/page/useLabelNoteDetails.ts';
import type { NoteSelection } from '../../../labels/page/useNoteSelection.ts';
import { listedName } from '../../../notes/listedName.ts';
import { openNoteInTree } from '../../../notes/store/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Checkbox } from '../../kit/controls/index.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { badgesOf, LabelRowFacts } from './LabelRowFacts.tsx';

/**
 * A null selection switches the rows from ticking to opening notes.
 */
interface LabelNoteListProps {
  notes: readonly LabelListItem[];
  details: DetailsByNote;
  /** While several notes are edited at once. */
  selection: NoteSelection | null;
}

/**
 * Besides its own data a row takes any button prop, which is how the list hands it ref, tabIndex
 * and onFocus.
 */
interface LabelNoteRowProps extends Pick<LabelNoteListProps, 'selection'>, ComponentProps<'button'> {
  note: LabelListItem;
  /**
   * Undefined until the details of this note are there; the row then falls back on what the note
   * itself holds.
   */
  details: LabelNoteDetails | undefined;
}

/**
 * The index travels with the row because the list's callbacks get just the row. The heights
 * computed from it must match the markup: a fact line is 20px high with a 6px margin, hence 26 at
 * the default root size. A transcript and a badge together give 62 + 26 + 26 = 114.
 */
type Row = { key: string; note: LabelListItem; index: number; details: LabelNoteDetails | undefined };

/** A recording has a line for its speakers, whose room is kept while they load. */
const heightOf = ({ note, details }: Row) =>
  62 + (note.has_transcript ? 26 : 0) + (badgesOf(details).length > 0 ? 26 : 0);

/**
 * The passed button props are spread last, so they win over the row's own. Spreading a null
 * selection adds nothing, which leaves a plain button.
 */
function LabelNoteRow({ note, details, selection, ...button }: LabelNoteRowProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const title = listedName(note, t);
  // The loaded duration goes before the one stored with the note. When neither is known the value
  // is 0, and the time then stands without a duration.
  const seconds = details?.durationSeconds ?? note.audio_duration_seconds ?? 0;
  const time = formatStoredTime(note.sort_when, locale, { hour: 'numeric', minute: '2-digit' });
  const isSelected = selection?.ids.has(note.id) ?? false;
  // The button itself is the checkbox for assistive technology; the Checkbox inside is inert and
  // just mirrors the state.
  const asCheckbox = {
    role: 'checkbox',
    'aria-checked': isSelected,
    'aria-label': t('labels.view.select', { title }),
  };
  return (
    <button
      type="button"
      className="label-row kit-focusable items-start gap-4 pt-2.5 text-start"
      onClick={() => (selection ? selection.toggle(note.id) : openNoteInTree(note))}
      {...(selection && asCheckbox)}
      {...button}
    >
      {selection && <Checkbox inert readOnly checked={isSelected} className="mt-0.5" />}
      <span className="w-24 flex-none text-xs leading-5 @lg:w-30">
        <span className="block truncate">{formatStoredTime(note.sort_when, locale)}</span>
        <span className="block truncate text-muted-foreground">
          {[time, seconds > 0 && formatDurationLabel(seconds, t)].filter(Boolean).join(' · ')}
        </span>
      </span>
      <span className="min-w-0 flex-1 leading-5">
        <span className="flex items-center gap-2">
          <bdi className="truncate font-medium text-[13.5px]">{title}</bdi>
          {isUnconfirmed(note.link) && (
            <span title={t('labels.chip.autoTitle')} className="label-badge" data-dashed>
              {t('labels.view.autoTag')}
            </span>
          )}
        </span>
        <bdi className="block w-fit max-w-full truncate text-muted-foreground">
          {details?.summaryLine ?? note.preview}
        </bdi>
        {details && <LabelRowFacts details={details} />}
      </span>
    </button>
  );
}

/** One row is the list's stop for the Tab key; the arrow keys lead on from there. */
export function LabelNoteList({ notes, details, selection }: LabelNoteListProps) {
  const { t } = useTranslation();
  // Rebuilt when notes or details change, not when the focus moves. The note id is the key, so a
  // row keeps its identity when its position shifts.
  const rows = useMemo(
    () => notes.map((note, index) => ({ key: String(note.id), note, index, details: details[note.id] })),
    [notes, details],
  );
  // byKey tells a move by arrow key, which still has to bring the focus along, from a row that has
  // got the focus already. It starts false, so the list does not grab the focus when it appears.
  const [focused, setFocused] = useState({ index: 0, byKey: false });
  const stopRow = useRef<HTMLButtonElement>(null);
  const last = rows.length - 1;
  // The list can shrink below the remembered index: with index 9 and 4 rows left, last is 3 and
  // row 3 becomes the Tab stop.
  const stop = Math.min(focused.index, last);
  // Runs after the render that moved stopRow to the new row, and needs that row to be mounted,
  // hence the keep test below. The focus then fires onFocus, which sets byKey back to false, so a
  // later change of rows does not pull the focus back.
  useEffect(() => {
    if (focused.byKey) stopRow.current?.focus();
  }, [focused]);

  function pressKey(event: KeyboardEvent): void {
    // Other keys give undefined and pass through untouched. Home gives 0, so the check must be for
    // undefined and not for a falsy value. On the first row ArrowUp gives -1, which is clamped to
    // 0.
    const wanted = { ArrowDown: stop + 1, ArrowUp: stop - 1, Home: 0, End: last }[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    setFocused({ index: clamp(wanted, 0, last), byKey: true });
  }

  return (
    <VirtualRows
      role="group"
      aria-label={t('labels.view.labeled')}
      rows={rows}
      heightOf={heightOf}
      keep={({ index }) => index === stop}
      onKeyDown={pressKey}
    >
      {({ note, index, details }) => (
        <LabelNoteRow
          ref={index === stop ? stopRow : undefined}
          tabIndex={index === stop ? 0 : -1}
          note={note}
          details={details}
          selection={selection}
          onFocus={() => setFocused({ index, byKey: false })}
        />
      )}
    </VirtualRows>
  );
}
