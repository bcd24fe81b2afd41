/*
 * Turns what two stores hold untold into toasts. Each hook watches its store for something
 * pending, and its effect takes that out, brings the window into sight and shows it. The component
 * draws nothing, but must stand inside a ToastProvider.
 */
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { windowRoleOf } from '../../shared/windows/windowRole.ts';
import { bridge } from '../bridge/index.ts';
import { cleanupFailureStore, takeCleanupFailure } from '../reasoning/cleanupFailureStore.ts';
import { sayFailure } from '../sayFailure.ts';
import { takeWithdrawals, withdrawalStore } from '../settings/index.ts';
import { useToast } from './kit/toasts/index.ts';

/** The pill may be hidden, and its toasts with it. */
function comeIntoSight(): void {
  if (windowRoleOf(location) !== 'control-panel') void bridge.showDictationPanel();
}

/** Told once, at a start that nobody may be watching, so each notice stands until it is closed. */
function useWithdrawalToast(): void {
  const { t } = useTranslation();
  const { toast } = useToast();
  const pending = withdrawalStore(({ untold }) => untold.length);
  useEffect(() => {
    if (pending === 0) return;
    comeIntoSight();
    // Taking also clears the records, as the store outlives this component and another mount would
    // otherwise tell them again.
    for (const withdrawal of takeWithdrawals()) {
      // A record with `lost` is about telling speakers apart, and one with `from` and `to` is
      // about a replaced model. The whole record goes to `t`, which fills in its fields.
      const text =
        'lost' in withdrawal
          ? {
              title: t('notes.upload.speakerDetection'),
              description: t('notes.upload.noSpeakersNote', withdrawal),
            }
          : {
              title: t('reasoning.withdrawn.title'),
              description: t('reasoning.withdrawn.model', withdrawal),
            };
      toast({ ...text, duration: 0 });
    }
  }, [pending, t, toast]);
}

const CLEANUP_FAILURE_MS = 10_000;

function useCleanupFailureToast(): void {
  const { t } = useTranslation();
  const { toast } = useToast();
  const isPending = cleanupFailureStore(({ untold }) => untold !== null);
  useEffect(() => {
    const failure = isPending && takeCleanupFailure();
    if (!failure) return;
    comeIntoSight();
    // An empty text from sayFailure falls back to the general title. Unlike a withdrawal, this
    // toast leaves after ten seconds.
    toast({
      title: sayFailure(failure, t) || t('app.toasts.cleanupFailed.title'),
      secondaryDescription: t('app.toasts.cleanupFailed.description'),
      variant: 'destructive',
      duration: CLEANUP_FAILURE_MS,
      isOfDictation: true,
    });
  }, [isPending, t, toast]);
}

/** What any window may have to tell. */
export function RootNotices() {
  useWithdrawalToast();
  useCleanupFailureToast();
  return null;
}
