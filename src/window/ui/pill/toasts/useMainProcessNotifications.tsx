/*
 * Turns pushes from the service into toasts. One effect subscribes to every push and gives back
 * the unsubscribing, so a new toast, dismiss or t makes it subscribe again. Plain messages go
 * straight to toast. The GPU fallback and the learned words go through offer, which adds a button
 * and takes the toast away once its action has succeeded.
 */
import type { TFunction } from 'i18next';
import { useEffect } from 'react';
import { bridge } from '../../../bridge/index.ts';
import { formatHotkeyLabel, formatHotkeyListLabel } from '../../../hotkeys/index.ts';
import { ToastActionButton } from '../../kit/toasts/ToastActionButton.tsx';
import type { ToastOptions } from '../../kit/toasts/toast.ts';

const HOTKEY_CHANGED_MS = 8000;
const LEARNED_MS = 6000;
const TROUBLE_MS = 10_000;

interface NotificationNeeds {
  toast(options: ToastOptions): string;
  dismiss(id: string): void;
  t: TFunction;
}

/** Shows what happened in the service while no settings page is open to tell it. */
export function useMainProcessNotifications({ toast, dismiss, t }: NotificationNeeds): void {
  useEffect(() => {
    /** Its action ends it; one that failed can be tried again. */
    const offer = (
      options: ToastOptions,
      action: { label: string; tint?: 'success'; run(): Promise<{ success: boolean }> },
    ) => {
      // A rejected run counts as a failure, so the toast stays with its button until its time is
      // up. The id is assigned further down, when toast returns; that works because act runs only
      // on a click, by which time the button has been shown.
      const act = async () => {
        const { success } = await action.run().catch(() => ({ success: false }));
        if (success) dismiss(id);
      };
      const button = (
        <ToastActionButton tint={action.tint} onClick={act}>
          {action.label}
        </ToastActionButton>
      );
      const id = toast({ ...options, action: button });
    };
    // Serves both the CUDA and the GPU push, so either one gives the same words and the same
    // retry.
    const tellGpuFallback = () =>
      offer(
        {
          title: t('app.toasts.gpuFallback.title'),
          description: t('app.toasts.gpuFallback.description'),
          duration: TROUBLE_MS,
        },
        { label: t('app.toasts.gpuFallback.retry'), run: bridge.whisperGpuRetry },
      );

    const stops = [
      bridge.onHotkeyFallbackUsed(({ original, fallback }) =>
        toast({
          title: t('app.toasts.hotkeyChanged.title'),
          description: t('app.toasts.hotkeyChanged.description', {
            original: formatHotkeyListLabel(original),
            fallback: formatHotkeyLabel(fallback),
          }),
          duration: HOTKEY_CHANGED_MS,
        }),
      ),
      bridge.onStartedAgain(() =>
        toast({
          title: t('app.toasts.startedAgain.title'),
          description: t('app.toasts.startedAgain.description'),
          duration: TROUBLE_MS,
        }),
      ),
      bridge.onHotkeyRegistrationFailed(({ error }) =>
        toast({
          title: t('app.toasts.hotkeyUnavailable.title'),
          description: error || t('app.toasts.hotkeyUnavailable.description'),
          duration: TROUBLE_MS,
        }),
      ),
      bridge.onWindowsPushToTalkUnavailable((_event, { reason }) => {
        // Only an error is worth a toast here; for other reasons the push passes in silence.
        if (reason !== 'error') return;
        toast({
          title: t('app.toasts.holdUnavailable.title'),
          description: t('app.toasts.holdUnavailable.description'),
          duration: TROUBLE_MS,
        });
      }),
      bridge.onCudaFallbackNotification(tellGpuFallback),
      bridge.onGpuFallbackNotification(tellGpuFallback),
      bridge.onCorrectionsLearned((learned) => {
        // An empty list would give a title without words and an undo with nothing to take back.
        if (learned.length === 0) return;
        // The quotes and the separator come from the translations, so the list follows the
        // language of the interface.
        const words = learned.map((text) => t('common.quoted', { text })).join(t('common.listSeparator'));
        offer(
          { title: t('app.toasts.addedToDict', { words }), variant: 'success', duration: LEARNED_MS },
          {
            label: t('app.toasts.undo'),
            tint: 'success',
            // Sends back the very list this push brought, so a later batch with its own toast is
            // not touched.
            run: () => bridge.undoLearnedCorrections(learned),
          },
        );
      }),
    ];
    return () => {
      for (const unsubscribe of stops) unsubscribe();
    };
  }, [toast, dismiss, t]);
}
