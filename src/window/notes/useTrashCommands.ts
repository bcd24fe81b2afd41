import { useTranslation } from 'react-i18next';
import type { DeletedNoteItem } from '../../shared/bridge/noteRecords.ts';
import { bridge } from '../bridge/index.ts';
import { useToast } from '../ui/kit/toasts/index.ts';
import { listedName } from './listedName.ts';
import { refreshViewCounts } from './store/index.ts';
import { useAttempt } from './useAttempt.ts';

/** What the user can do with notes in Recently deleted. Each tells of its own failure. */
export function useTrashCommands() {
  const { t } = useTranslation();
  const { toast } = useToast();
  const attempt = useAttempt();

  async function changed(change: Promise<{ success: boolean }>, failure: string): Promise<void> {
    await attempt(change, failure);
    await refreshViewCounts();
  }

  /** Answers how many are back. */
  async function bringBack(ids: number[]): Promise<number> {
    const back = await attempt(bridge.restoreNotes(ids), 'notes.trash.couldNotRestore');
    await refreshViewCounts();
    return back?.restored.length ?? 0;
  }

  return {
    bringBack,
    async restore(notes: readonly DeletedNoteItem[]): Promise<void> {
      const count = await bringBack(notes.map(({ id }) => id));
      if (count === 0) return;
      const [only] = notes;
      const title = listedName(only ?? null, t);
      toast({
        title:
          notes.length === 1
            ? t('notes.trash.restored', { title })
            : t('notes.trash.restoredMany', { count }),
      });
    },
    purge: (ids: number[]) => changed(bridge.purgeDeletedNotes(ids), 'notes.trash.couldNotDelete'),
    empty: () => changed(bridge.emptyDeletedNotes(), 'notes.trash.couldNotDelete'),
  };
}
