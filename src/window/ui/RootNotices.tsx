import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { windowRoleOf } from '../../shared/windows/windowRole.ts';
import { bridge } from '../bridge/index.ts';
import { cleanupFailureStore, takeCleanupFailure } from '../reasoning/cleanupFailureStore.ts';
import { takeTinfoilModelSwitches, tinfoilModelSwitchStore } from '../settings/index.ts';
import { useToast } from './kit/toasts/index.ts';

/** The pill may be hidden, and its toasts with it. */
function comeIntoSight(): void {
  if (windowRoleOf(location.search) !== 'control-panel') void bridge.showDictationPanel();
}

function useRetiredModelToast(): void {
  const { t } = useTranslation();
  const { toast } = useToast();
  const pending = tinfoilModelSwitchStore(({ events }) => events.length);
  useEffect(() => {
    if (pending === 0) return;
    comeIntoSight();
    for (const { from, to } of takeTinfoilModelSwitches()) {
      toast({
        title: t('reasoning.tinfoil.modelRetiredTitle'),
        description: t('reasoning.tinfoil.modelRetired', { from, to }),
      });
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
    const { message, messageKey, messageParams } = failure;
    comeIntoSight();
    toast({
      title: messageKey
        ? t(messageKey, { ...messageParams })
        : message || t('app.toasts.cleanupFailed.title'),
      secondaryDescription: t('app.toasts.cleanupFailed.description'),
      variant: 'destructive',
      duration: CLEANUP_FAILURE_MS,
    });
  }, [isPending, t, toast]);
}

/** What any window may have to tell. */
export function RootNotices() {
  useRetiredModelToast();
  useCleanupFailureToast();
  return null;
}
