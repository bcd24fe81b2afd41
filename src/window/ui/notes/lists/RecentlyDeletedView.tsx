/*
 * Lists the deleted notes and lets one restore them, delete them for good or empty the whole
 * trash. `useDeletedNotes` reads the list through the bridge and again whenever the views' version
 * changes; the commands themselves do not touch that list here. `usePicks` keeps the selection on
 * top of it, and `usePurgeQuestions` puts a confirmation before each deletion. Restoring needs no
 * question and works for one note, for the picked ones or from the dialog that shows a note's
 * texts.
 */
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DeletedNoteItem } from '../../../../shared/bridge/noteRecords.ts';
import { parseDbTimestamp } from '../../../../shared/storage/dbTimestamp.ts';
import { NOTE_TRASH_DAYS, trashCountdown } from '../../../../shared/storage/noteTrash.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { bridge } from '../../../bridge/index.ts';
import { folderDisplayName } from '../../../notes/folderNames.ts';
import { listedName } from '../../../notes/listedName.ts';
import { useNoteStore, useViewsVersion } from '../../../notes/store/index.ts';
import { useTrashCommands } from '../../../notes/useTrashCommands.ts';
import { Button, Checkbox } from '../../kit/controls/index.ts';
import { ConfirmDialog, useDialogs } from '../../kit/dialogs/index.ts';
import { TrashIcon } from '../../kit/icons/index.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { SelectionBar } from '../../labels/SelectionBar.tsx';
import { noteIconOf } from '../noteIcons.ts';
import { DeletedNoteDialog } from './DeletedNoteDialog.tsx';
import { ListPage } from './ListPage.tsx';

/**
 * In pixels. The row itself is `h-13`, 52 with Tailwind's default spacing, which leaves a gap of 2
 * between rows.
 */
const heightOf = () => 54;

/**
 * An array, so that a note without a folder adds nothing to the joined line, not even a separator.
 */
const folderOf = ({ folder_name: name, folder_is_default: is_default }: DeletedNoteItem, t: Translate) =>
  name === null ? [] : [folderDisplayName({ name, is_default }, t)];

function countdownText({ deleted_at }: DeletedNoteItem, t: Translate): string[] {
  // A timestamp that cannot be parsed goes in as NaN, not as 0, which would stand for 1970.
  const { daysAgo, daysLeft } = trashCountdown(
    parseDbTimestamp(deleted_at)?.getTime() ?? Number.NaN,
    Date.now(),
  );
  // Two parts: how long ago, then how long still. With `daysAgo` 3 and `daysLeft` 1 they say
  // "deleted 3 days ago" and "last day". Zero or less also reads as the last day.
  return [
    daysAgo === 0 ? t('notes.trash.deletedToday') : t('notes.trash.deletedAgo', { count: daysAgo }),
    daysLeft <= 1 ? t('notes.trash.lastDay') : t('notes.trash.daysLeft', { count: daysLeft }),
  ];
}

/** Null until the first answer. Read anew with the counts, so that what happens elsewhere shows here. */
function useDeletedNotes(): DeletedNoteItem[] | null {
  const [notes, setNotes] = useState<DeletedNoteItem[] | null>(null);
  // A new version runs the effect again, and the old rows stay until the answer comes. A failed
  // read gives an empty list, so the page does not wait on null. The `void` keeps the promise from
  // being returned, since React takes an effect's return value for its cleanup.
  const version = useViewsVersion();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version says when to ask again
  useEffect(() => void bridge.getDeletedNotes().then(setNotes, () => setNotes([])), [version]);
  return notes;
}

/** A deleted folder is a run of rows: with Shift, all from the last pick to this one are picked. */
function usePicks(notes: readonly DeletedNoteItem[]) {
  const [picked, setPicked] = useState<ReadonlySet<number>>(new Set());
  // Where a run with Shift begins. Undefined before the first pick.
  const [last, setLast] = useState<number>();
  // The notes behind the ids, in the order of the list. A note that has left the trash drops out
  // here even while its id is still in `picked`.
  const selected = useMemo(() => notes.filter(({ id }) => picked.has(id)), [notes, picked]);

  function pick(id: number, upToHere: boolean): void {
    // A copy without the ids that are gone, so that the state is not changed in place.
    const next = new Set(selected.map((note) => note.id));
    // Places in the list. -1 for `from` means that there was no pick yet, or that its note has
    // left the list.
    const [from, to] = [last, id].map((end) => notes.findIndex((note) => note.id === end));
    // Works in both directions: in a list of 8, 6, 4, 2 with the last pick on 4, Shift on 8 gives
    // the places 2 and 0, and `slice(0, 3)` adds 8, 6 and 4. A run only adds and never unpicks.
    // Without Shift, or without a start, the one note is toggled: `delete` answers false when the
    // id was not there, and then it is added.
    if (upToHere && from !== undefined && to !== undefined && from >= 0)
      for (const note of notes.slice(Math.min(from, to), Math.max(from, to) + 1)) next.add(note.id);
    else if (!next.delete(id)) next.add(id);
    setPicked(next);
    // Moves with each click, also one that unpicks or ends a run, so the next run begins here.
    setLast(id);
  }

  return {
    selected,
    isPicked: (id: number) => picked.has(id),
    pick,
    // Covers the notes read so far, which may be fewer than the count in the store.
    pickAll: () => setPicked(new Set(notes.map(({ id }) => id))),
    clear: () => setPicked(new Set()),
  };
}

interface DeletedNoteProps {
  note: DeletedNoteItem;
  isPicked: boolean;
  /**
   * `upToHere` is true when Shift was held.
   */
  onPick(upToHere: boolean): void;
  onOpen(): void;
  /**
   * The row waits for this promise to free its buttons again.
   */
  onRestore(): Promise<void>;
  onPurge(): void;
}

function DeletedNote({ note, isPicked, onPick, onOpen, onRestore, onPurge }: DeletedNoteProps) {
  const { t } = useTranslation();
  const [isRestoring, setIsRestoring] = useState(false);
  const NoteIcon = noteIconOf(note);
  const title = listedName(note, t);
  // Both buttons are off while it runs, so the note cannot be restored twice or deleted meanwhile.
  // `finally` turns them on again after a failure too, when the row is still there.
  const restore = () => {
    setIsRestoring(true);
    void onRestore().finally(() => setIsRestoring(false));
  };
  // The checkbox listens to the click instead of the change, because the Shift key is read from
  // the mouse event. `readOnly` goes with a `checked` that has no `onChange`.
  return (
    <>
      <Checkbox
        aria-label={t('labels.view.select', { title })}
        checked={isPicked}
        onClick={({ shiftKey }) => onPick(shiftKey)}
        readOnly
      />
      <button
        type="button"
        className="kit-focusable flex h-full min-w-20 flex-1 items-center gap-3 rounded-[inherit] ps-3 text-start"
        onClick={onOpen}
      >
        <NoteIcon size={16} className="flex-none text-muted-foreground" />
        <span className="grid min-w-0 justify-items-start">
          <bdi className="max-w-full truncate font-medium text-[13.5px]">{title}</bdi>
          <span className="max-w-full truncate text-muted-foreground text-xs">
            {[...folderOf(note, t), ...countdownText(note, t)].join(' · ')}
          </span>
        </span>
      </button>
      <Button
        variant="outline"
        size="sm"
        disabled={isRestoring}
        aria-label={t('notes.trash.restoreNote', { title })}
        onClick={restore}
      >
        {t('notes.trash.restore')}
      </Button>
      <Button
        variant="ghost"
        size="sm"
        className="-ms-2 me-3 text-destructive"
        disabled={isRestoring}
        aria-description={t('notes.trash.deleteNowNote', { title })}
        onClick={onPurge}
      >
        {t('notes.trash.deleteNow')}
      </Button>
    </>
  );
}

/** Each asks first, with the number of what goes. */
function usePurgeQuestions() {
  const { t } = useTranslation();
  const { purge, empty } = useTrashCommands();
  const { confirmDialog, showConfirmDialog, hideConfirmDialog } = useDialogs();
  // Nothing is deleted here: `onConfirm` is handed to the dialog's state, to run on confirmation.
  const ask = (title: string, description: string, confirmText: string, onConfirm: () => Promise<void>) =>
    showConfirmDialog({ title, description, confirmText, variant: 'destructive', onConfirm });
  // The caller has to render `dialog`, or the questions have nowhere to appear.
  return {
    dialog: <ConfirmDialog {...confirmDialog} onOpenChange={hideConfirmDialog} />,
    // `count` is only for the text; `empty` takes no list. It is the larger of the store's count
    // and the rows read: 12 against 11 asks about 12.
    askToEmpty: (count: number) =>
      ask(
        t('notes.trash.emptyTitle'),
        t('notes.trash.emptyDescription', { count }),
        t('notes.trash.empty'),
        empty,
      ),
    // The same command takes several ids, hence the array of one.
    askToPurge: (note: DeletedNoteItem) =>
      ask(
        t('notes.trash.deleteNowTitle'),
        t('notes.trash.deleteNowDescription', { title: listedName(note, t) }),
        t('notes.trash.deleteNow'),
        () => purge([note.id]),
      ),
  };
}

export function RecentlyDeletedView() {
  const { t } = useTranslation();
  const notes = useDeletedNotes();
  // An empty list stands in until the first answer, as the hook needs an array.
  const picks = usePicks(notes ?? []);
  const { restore } = useTrashCommands();
  const { dialog, askToEmpty, askToPurge } = usePurgeQuestions();
  // Holds the item itself, not its id, so the dialog stays open when the list is read again
  // without that note.
  const [open, setOpen] = useState<DeletedNoteItem | null>(null);
  // One may have come since the list was read, and goes with the others
  const count = useNoteStore(({ viewCounts }) => Math.max(viewCounts.deleted, notes?.length ?? 0));

  // Empty both before the first answer and for an empty trash. Only the second shows the text that
  // nothing is here, which asks for `notes` with length 0.
  const rows = notes?.map((note) => ({ key: String(note.id), note })) ?? [];
  const { selected } = picks;
  // The picks are cleared, and the dialog closed, only after the restore has resolved; if it
  // rejects, both stay as they were.
  return (
    <ListPage
      icon={TrashIcon}
      title={t('notes.views.trash')}
      subtitle={t('notes.trash.subtitle', { days: NOTE_TRASH_DAYS })}
      action={
        rows.length > 0 && (
          <Button variant="outline" size="sm" className="text-destructive" onClick={() => askToEmpty(count)}>
            {t('notes.trash.empty')}
          </Button>
        )
      }
    >
      {notes?.length === 0 && (
        <div className="kit-empty">
          <p>{t('notes.trash.nothingHere', { days: NOTE_TRASH_DAYS })}</p>
        </div>
      )}
      <VirtualRows rows={rows} heightOf={heightOf}>
        {({ note }) => (
          <div className="notes-list-row h-13" data-selecting={selected.length > 0 || undefined}>
            <DeletedNote
              note={note}
              isPicked={picks.isPicked(note.id)}
              onPick={(upToHere) => picks.pick(note.id, upToHere)}
              onOpen={() => setOpen(note)}
              onRestore={() => restore([note])}
              onPurge={() => askToPurge(note)}
            />
          </div>
        )}
      </VirtualRows>
      {selected.length > 0 && (
        <SelectionBar count={selected.length}>
          <Button size="sm" onClick={() => restore(selected).then(picks.clear)}>
            {t('notes.trash.restore')}
          </Button>
          <Button variant="ghost" size="sm" onClick={picks.pickAll}>
            {t('labels.view.selectAll')}
          </Button>
          <Button variant="ghost" size="sm" onClick={picks.clear}>
            {t('labels.view.clear')}
          </Button>
        </SelectionBar>
      )}
      {open && (
        <DeletedNoteDialog
          note={open}
          onRestore={() => restore([open]).then(() => setOpen(null))}
          onClose={() => setOpen(null)}
        />
      )}
      {dialog}
    </ListPage>
  );
}
