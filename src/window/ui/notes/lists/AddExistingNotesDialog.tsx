import { useCallback, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FolderItem, NoteListItem } from '../../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { inBackground } from '../../../inBackground.ts';
import { listedName } from '../../../notes/listedName.ts';
import { loadInBackground } from '../../../notes/loadInBackground.ts';
import { loadFolderNotes, refreshFolders } from '../../../notes/store/index.ts';
import { useMoveNotes } from '../../../notes/useMoveNotes.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { pauseFor, useNewestAnswer } from '../../../useNewestAnswer.ts';
import { Button, Checkbox } from '../../kit/controls/index.ts';
import { formatDateGroup } from '../../kit/dates/dateFormatting.ts';
import { Dialog, DialogContent, DialogTitle } from '../../kit/dialogs/index.ts';
import { FindIcon } from '../../kit/icons/index.ts';
import { noteIconOf } from '../noteIcons.ts';

const MOST_NOTES = 500;

interface AddExistingNotesDialogProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  folder: FolderItem;
}

async function askNotes(search: string): Promise<NoteListItem[]> {
  if (!search.trim()) return bridge.getNotes(null, MOST_NOTES, null);
  const found = await bridge.searchNoteList(search);
  return found.toSorted((one, other) => other.updated_at.localeCompare(one.updated_at));
}

/** The notes outside the folder that the search finds, by the day on which they were last changed. */
function useCandidates(folderId: number, search: string): Array<[day: string, notes: NoteListItem[]]> | null {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const ask = useCallback(() => askNotes(search), [search]);
  const { rows, isPending } = useNewestAnswer(ask, pauseFor(search));
  return useMemo(() => {
    const days = new Map<string, NoteListItem[]>();
    for (const note of rows) {
      if (note.folder_id === folderId) continue;
      const day = formatDateGroup(note.updated_at, t, locale);
      days.set(day, [...(days.get(day) ?? []), note]);
    }
    return isPending && days.size === 0 ? null : [...days];
  }, [rows, isPending, folderId, t, locale]);
}

function NotePicker({ folder, onOpenChange }: Omit<AddExistingNotesDialogProps, 'open'>) {
  const { t } = useTranslation();
  const [search, setSearch] = useState('');
  const [picked, setPicked] = useState<readonly number[]>([]);
  const [isAdding, setIsAdding] = useState(false);
  const moveNotes = useMoveNotes();
  const days = useCandidates(folder.id, search);
  const toggle = (id: number) =>
    setPicked(picked.includes(id) ? picked.filter((other) => other !== id) : [...picked, id]);

  async function add(): Promise<void> {
    setIsAdding(true);
    const refresh = () => loadInBackground(loadFolderNotes(folder.id).then(refreshFolders));
    await moveNotes(picked, folder, refresh).finally(() => setIsAdding(false));
    refresh();
    onOpenChange(false);
  }

  return (
    <>
      <label className="kit-dialog-search">
        <FindIcon size={16} />
        <input
          value={search}
          aria-label={t('notes.addToFolder.searchPlaceholder')}
          placeholder={t('notes.addToFolder.searchPlaceholder')}
          onChange={(event) => setSearch(event.target.value)}
        />
      </label>
      <div className="kit-scroll h-85 min-h-0 p-2 pt-0">
        {days?.length === 0 && (
          <p className="py-16 text-center text-muted-foreground">
            {search ? t('notes.addToFolder.noResults') : t('notes.addToFolder.noNotesAvailable')}
          </p>
        )}
        {days?.map(([day, notes]) => (
          <section key={day}>
            <h3 className="kit-eyebrow px-2.5 pt-3 pb-1">{day}</h3>
            {notes.map((note) => {
              const NoteIcon = noteIconOf(note);
              return (
                // biome-ignore lint/a11y/noLabelWithoutControl: the box within is its control
                <label key={note.id} className="kit-row hover:bg-(--kit-hover)">
                  <NoteIcon size={15} />
                  <bdi className="truncate">{listedName(note, t)}</bdi>
                  <Checkbox
                    className="ms-auto"
                    checked={picked.includes(note.id)}
                    onChange={() => toggle(note.id)}
                  />
                </label>
              );
            })}
          </section>
        ))}
      </div>
      <div className="flex justify-end border-border-subtle border-t p-3">
        <Button
          size="sm"
          disabled={picked.length === 0 || isAdding}
          onClick={() => inBackground(add(), 'Failed to move notes', 'notes')}
        >
          {t('notes.addToFolder.addCount', { count: picked.length })}
        </Button>
      </div>
    </>
  );
}

/** Moves notes that exist already into a folder. Each opening begins afresh. */
export function AddExistingNotesDialog({ open, ...picker }: AddExistingNotesDialogProps) {
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={picker.onOpenChange}>
      <DialogContent hideClose aria-describedby={undefined} className="flex max-w-md flex-col gap-0 p-0">
        <DialogTitle className="sr-only">{t('notes.addToFolder.title')}</DialogTitle>
        <NotePicker {...picker} />
      </DialogContent>
    </Dialog>
  );
}
