/*
 * Builds the actions that the dictation history offers for its entries and ties them to the toasts
 * and dialogs of the window. Most calls to the bridge turn a rejection into null, so a call that
 * broke and an answer without success take the same failure path. The history store is changed
 * only after a successful answer, so a failed action leaves the list as it was. Deleting and
 * clearing first go through a confirm dialog; a retry that replaces text offers an undo, which
 * runs the same restore that callers can use directly.
 */
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranscriptionItem } from '../../../../shared/bridge/history.ts';
import type { IpcResult } from '../../../../shared/ipcResult.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { bridge } from '../../../bridge/index.ts';
import { copyText } from '../../../copyText.ts';
import {
  clearHistory,
  removeHistoryItem,
  replaceHistoryItem,
} from '../../../home/transcriptionHistoryStore.ts';
import { sayFailure } from '../../../sayFailure.ts';
import { explained } from '../../../speech/speechFailures.ts';
import type { ShowAlertDialog, ShowConfirmDialog } from '../../kit/dialogs/index.ts';
import { useToast, useUndoToast } from '../../kit/toasts/index.ts';

export type HistoryActions = ReturnType<typeof createHistoryActions>;

const DOUBLE_CLICK_MS = 300;
const DONE = { variant: 'success', duration: 2000 } as const;

function createHistoryActions(
  t: Translate,
  toast: ReturnType<typeof useToast>['toast'],
  offerUndo: ReturnType<typeof useUndoToast>,
  confirm: ShowConfirmDialog,
  alert: ShowAlertDialog,
) {
  // One timer serves every paste made through this set of actions, so a click on another entry
  // also cancels a paste that is still waiting.
  let pasting: ReturnType<typeof setTimeout> | undefined;
  const refuse = (title: string, description?: string) =>
    void toast({ title, description, variant: 'destructive' });
  // The error text is copied into `message` before `explained` gets the answer. A null answer or
  // one without an error gives undefined, and the toast then shows its title alone.
  const reasonOf = (answer: IpcResult | null) =>
    answer?.error ? sayFailure(explained({ ...answer, message: answer.error }), t) : undefined;

  async function deleteNow(id: number): Promise<void> {
    const answer = await bridge.deleteTranscription(id).catch(() => null);
    if (answer?.success) return removeHistoryItem(id);
    // A null answer means that the call itself was rejected, which gets the generic description;
    // an answer that reports no success gets the other one.
    alert({
      title: t('controlPanel.history.couldNotDeleteTitle'),
      description: t(
        answer
          ? 'controlPanel.history.couldNotDeleteDescription'
          : 'controlPanel.history.couldNotDeleteDescriptionGeneric',
      ),
    });
  }

  async function clearNow(): Promise<void> {
    const answer = await bridge.clearTranscriptions().catch(() => null);
    if (!answer?.success) {
      return alert({
        title: t('controlPanel.history.clearAllErrorTitle'),
        description: t('controlPanel.history.clearAllErrorDescription'),
      });
    }
    // The list is emptied only here, after the bridge has confirmed, so that the window does not
    // show an empty history while the entries still exist.
    clearHistory();
    toast({ title: t('controlPanel.history.clearAllSuccess'), ...DONE });
  }

  async function restore(id: number): Promise<void> {
    const answer = await bridge.restoreFormerText(id).catch(() => null);
    // Success without a transcription counts as a failure too, since there would be nothing to put
    // in the place of the old entry.
    if (!answer?.success || !answer.transcription)
      return refuse(t('controlPanel.history.restoreError'), reasonOf(answer));
    replaceHistoryItem(answer.transcription);
  }

  return {
    async copy(text: string): Promise<void> {
      if (!(await copyText(text)))
        return refuse(
          t('controlPanel.history.couldNotCopyTitle'),
          t('controlPanel.history.couldNotCopyDescription'),
        );
      toast({
        title: t('controlPanel.history.copiedTitle'),
        description: t('controlPanel.history.copiedDescription'),
        ...DONE,
      });
    },
    /** The second half of a double click would take the focus back from the program that gets the text. */
    paste(text: string): void {
      // With clicks at 0 ms and 200 ms the first timer is cancelled and the text is pasted once,
      // at 500 ms. On the first call `pasting` is undefined, which clearTimeout ignores.
      clearTimeout(pasting);
      const paste = () =>
        bridge.pasteText(text).catch((error) => refuse(t('home.list.couldNotPaste'), messageOf(error)));
      pasting = setTimeout(paste, DOUBLE_CLICK_MS);
    },
    delete: (id: number) =>
      confirm({
        title: t('controlPanel.history.deleteTitle'),
        description: t('controlPanel.history.deleteDescription'),
        variant: 'destructive',
        // The dialog gets no promise to wait for; `deleteNow` catches a rejected call itself and
        // reports it in an alert.
        onConfirm: () => void deleteNow(id),
      }),
    clearAll: () =>
      confirm({
        title: t('controlPanel.history.clearAllTitle'),
        description: t('controlPanel.history.clearAllDescription'),
        variant: 'destructive',
        onConfirm: () => void clearNow(),
      }),
    async showAudio(id: number): Promise<void> {
      const answer = await bridge.showAudioInFolder(id).catch(() => null);
      if (!answer?.success) refuse(t('controlPanel.history.audioNotFound'));
    },
    async retry(item: TranscriptionItem): Promise<void> {
      // The module is loaded only when a retry is asked for. Loading and retrying share one catch,
      // so a module that fails to load also ends in the retry toast below.
      const answer = await import('../../../home/retryHistoryTranscription.ts')
        .then(({ retryHistoryTranscription }) => retryHistoryTranscription(item))
        .catch(() => null);
      if (!answer?.success || !answer.transcription)
        return refuse(t('controlPanel.history.retryError'), reasonOf(answer));
      replaceHistoryItem(answer.transcription);
      const isRecovered = item.status === 'discarded';
      const title = t(`controlPanel.history.${isRecovered ? 'discarded.recovered' : 'retrySuccess'}`);
      // An undo makes sense only if there was text and it has changed: "helo" to "hello" offers
      // one, while an empty entry that gains text, or a retry with the same result, gets a plain
      // toast.
      const isReplaced = item.text !== '' && item.text !== answer.transcription.text;
      // The undo passes only the id, so the former text comes back from the bridge and not from
      // `item`.
      if (isReplaced) offerUndo(title, () => restore(item.id));
      else toast({ title });
    },
    restore,
  };
}

/** The same ones at each drawing, so that a long history is not drawn anew with every dictation. */
export function useHistoryActions(confirm: ShowConfirmDialog, alert: ShowAlertDialog): HistoryActions {
  const { t } = useTranslation();
  const { toast } = useToast();
  const offerUndo = useUndoToast();
  // A change in any of these inputs makes a new set with its own paste timer. Callers must
  // therefore pass a `confirm` and an `alert` that stay the same between drawings.
  return useMemo(
    () => createHistoryActions(t, toast, offerUndo, confirm, alert),
    [t, toast, offerUndo, confirm, alert],
  );
}
