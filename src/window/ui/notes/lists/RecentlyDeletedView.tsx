import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DeletedNoteItem } from '../../../../shared/bridge/noteRecords.ts';
import { parseDbTimestamp } from '../../../../shared/storage/dbTimestamp.ts';
import { NOTE_TRASH_DAYS, trashCountdown } from '../../../../shared/storage/noteTrash.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { bridge } from '../../../bridge/index.ts';
import { refreshViewCounts, useNoteStore, useViewsVersion } from '../../../notes/store/index.ts';
import { useAttempt } from '../../../notes/useAttempt.ts';
import { Button } from '../../kit/controls/index.ts';
import { ConfirmDialog, useDialogs } from '../../kit/dialogs/index.ts';
import { TrashIcon } from '../../kit/icons/index.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { useToast } from '../../kit/toasts/index.ts';
import { noteIconOf } from '../noteIcons.ts';
import { ListPage } from './ListPage.tsx';

const heightOf = () => 54;

function countdownText({ deleted_at }: DeletedNoteItem, t: Translate): string {
  const { daysAgo, daysLeft } = trashCountdown(
    parseDbTimestamp(deleted_at)?.getTime() ?? Number.NaN,
    Date.now(),
  );
  return [
    daysAgo === 0 ? t('notes.trash.deletedToday') : t('notes.trash.deletedAgo', { count: daysAgo }),
    daysLeft <= 1 ? t('notes.trash.lastDay') : t('notes.trash.daysLeft', { count: daysLeft }),
  ].join(' · ');
}

/** Null until the first answer. Read anew with the counts, so that what happens elsewhere shows here. */
function useDeletedNotes(): DeletedNoteItem[] | null {
  const [notes, setNotes] = useState<DeletedNoteItem[] | null>(null);
  const version = useViewsVersion();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version says when to ask again
  useEffect(() => void bridge.getDeletedNotes().then(setNotes, () => setNotes([])), [version]);
  return notes;
}

function DeletedNote({ note, onPurge }: { note: DeletedNoteItem; onPurge(title: string): void }) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const attempt = useAttempt();
  const [isRestoring, setIsRestoring] = useState(false);
  const NoteIcon = noteIconOf(note);
  const title = note.title || t('notes.list.untitled');

  async function restore(): Promise<void> {
    setIsRestoring(true);
    if (await attempt(bridge.restoreNote(note.id), 'notes.trash.couldNotRestore')) {
      toast({ title: t('notes.trash.restored', { title }) });
    }
    await refreshViewCounts();
    setIsRestoring(false);
  }

  return (
    <div className="notes-list-row h-13 px-3">
      <NoteIcon size={16} className="flex-none text-muted-foreground" />
      <div className="grid min-w-20 flex-1 justify-items-start">
        <bdi className="max-w-full truncate font-medium text-[13.5px]">{title}</bdi>
        <span className="max-w-full truncate text-muted-foreground text-xs">{countdownText(note, t)}</span>
      </div>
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
        className="-ms-2 text-destructive"
        disabled={isRestoring}
        aria-description={t('notes.trash.deleteNowNote', { title })}
        onClick={() => onPurge(title)}
      >
        {t('notes.trash.deleteNow')}
      </Button>
    </div>
  );
}

export function RecentlyDeletedView() {
  const { t } = useTranslation();
  const attempt = useAttempt();
  const notes = useDeletedNotes();
  // The list ends at 500, but all of them go
  const count = useNoteStore(({ viewCounts }) => Math.max(viewCounts.deleted, notes?.length ?? 0));
  const { confirmDialog, showConfirmDialog, hideConfirmDialog } = useDialogs();

  function ask(
    texts: { title: string; description: string; confirmText: string },
    purge: () => Promise<{ success: boolean }>,
  ) {
    const onConfirm = () => attempt(purge(), 'notes.trash.couldNotDelete').then(refreshViewCounts);
    showConfirmDialog({ ...texts, variant: 'destructive', onConfirm });
  }
  const askToEmpty = () =>
    ask(
      {
        title: t('notes.trash.emptyTitle'),
        description: t('notes.trash.emptyDescription', { count }),
        confirmText: t('notes.trash.empty'),
      },
      () => bridge.emptyDeletedNotes(),
    );
  const askToPurge = (id: number, title: string) =>
    ask(
      {
        title: t('notes.trash.deleteNowTitle'),
        description: t('notes.trash.deleteNowDescription', { title }),
        confirmText: t('notes.trash.deleteNow'),
      },
      () => bridge.purgeDeletedNotes([id]),
    );

  const rows = notes?.map((note) => ({ key: String(note.id), note })) ?? [];
  return (
    <ListPage
      icon={TrashIcon}
      title={t('notes.views.trash')}
      subtitle={t('notes.trash.subtitle', { days: NOTE_TRASH_DAYS })}
      action={
        rows.length > 0 && (
          <Button variant="outline" size="sm" className="text-destructive" onClick={askToEmpty}>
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
        {({ note }) => <DeletedNote note={note} onPurge={(title) => askToPurge(note.id, title)} />}
      </VirtualRows>
      <ConfirmDialog {...confirmDialog} onOpenChange={hideConfirmDialog} />
    </ListPage>
  );
}
