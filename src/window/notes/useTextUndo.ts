import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import { useToast } from '../ui/kit/toasts/index.ts';

/** Runs what brings replaced texts back, and tells how that went. */
export function useTextUndo(): (takeBack: () => Promise<boolean>) => Promise<boolean> {
  const { t } = useTranslation();
  const { toast } = useToast();
  return useCallback(
    async (takeBack) => {
      // What is still on its way would be saved over the text that comes back
      const { noteDrafts } = await import('./openNoteDrafts.ts');
      await noteDrafts.flush();
      const isBack = await takeBack().catch(() => false);
      if (isBack) toast({ title: t('notes.trash.takenBack'), variant: 'success' });
      else toast({ title: t('notes.trash.couldNotTakeBack'), variant: 'destructive' });
      return isBack;
    },
    [t, toast],
  );
}
