import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import { logger } from '../../../logger.ts';
import type { ShowAlertDialog } from '../dialogs/index.ts';

type SetText = (text: string) => void;

async function readText(read: () => Promise<string>): Promise<string> {
  const text = (await read()).trim();
  if (!text) throw new Error('Empty clipboard');
  return text;
}

/** Reads the clipboard into a field. Without a dialog of its own the view shows the browser's. */
export function useClipboard(showAlertDialog?: ShowAlertDialog) {
  const { t } = useTranslation();

  /** Fails when there is no text to paste. */
  const pasteFromClipboard = useCallback(async (setText: SetText) => {
    try {
      setText(await readText(bridge.readClipboard));
    } catch (error) {
      void logger.error('The clipboard could not be read', { error: String(error) }, 'clipboard');
      throw error;
    }
  }, []);

  /** Tries the page's own clipboard too, and tells the user when neither has a text. */
  const pasteFromClipboardWithFallback = useCallback(
    async (setText: SetText) => {
      for (const read of [bridge.readClipboard, () => navigator.clipboard.readText()]) {
        try {
          return setText(await readText(read));
        } catch (error) {
          void logger.warn('A clipboard could not be read', { error: String(error) }, 'clipboard');
        }
      }
      const description = t('hooks.clipboard.pasteFailed.description');
      if (showAlertDialog) showAlertDialog({ title: t('hooks.clipboard.pasteFailed.title'), description });
      else alert(description);
    },
    [showAlertDialog, t],
  );
  return { pasteFromClipboard, pasteFromClipboardWithFallback };
}
