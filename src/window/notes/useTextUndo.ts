import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../bridge/index.ts';
import { useToast } from '../ui/kit/toasts/index.ts';
import { noteDrafts } from './openNoteDrafts.ts';

/** Brings back the text that a write has replaced. Answers whether it did. */
export function useTextUndo(): (keptId: number) => Promise<boolean> {
  const { t } = useTranslation();
  const { toast } = useToast();
  return useCallback(
    async (keptId) => {
      // What is still on its way would be saved over the text that comes back
      await noteDrafts.flush();
      const answer = await bridge.takeBackNoteTexts(keptId).catch(() => null);
      const title = answer?.success ? 'notes.trash.takenBack' : 'notes.trash.couldNotTakeBack';
      toast({ title: t(title), variant: answer?.success ? 'success' : 'destructive' });
      return answer?.success === true;
    },
    [t, toast],
  );
}
