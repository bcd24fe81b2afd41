import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import { useToast } from '../ui/kit/toasts/index.ts';
import type { TextsBack } from './textsBack.ts';

/** Runs what brings replaced texts back, and tells how that went. */
export function useTextUndo(): (takeBack: () => Promise<TextsBack>) => Promise<boolean> {
  const { t } = useTranslation();
  const { toast } = useToast();
  return useCallback(
    async (takeBack) => {
      // What is still on its way would be saved over the text that comes back
      const { noteDrafts } = await import('./openNoteDrafts.ts');
      await noteDrafts.flush();
      const back = await takeBack().catch(() => false);
      const said = t(back === 'below' ? 'notes.trash.takenBackBelow' : 'notes.trash.takenBack');
      if (back) toast({ title: said, variant: 'success' });
      else toast({ title: t('notes.trash.couldNotTakeBack'), variant: 'destructive' });
      return back !== false;
    },
    [t, toast],
  );
}
