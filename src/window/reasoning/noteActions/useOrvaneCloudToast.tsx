import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import { ORVANE_CLOUD_SELECTION, orvaneCloudAction } from '../../../shared/reasoning/orvaneCloud.ts';
import { signIn, useAccountState } from '../../account/accountStore.ts';
import { setResolvedLLMConfig } from '../../settings/index.ts';
import { ToastActionButton, type ToastOptions, useToast } from '../../ui/kit/toasts/index.ts';
import type { OrvaneHint } from './actionProcessingStore.ts';

const WITH_A_BUTTON_MS = 10_000;

/** Shows a toast, with a button that leads to the maker's cloud where the hint and the account allow one. */
export function useOrvaneCloudToast(): (options: ToastOptions, hint?: OrvaneHint) => void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const offered = orvaneCloudAction(useAccountState());

  return useCallback(
    (options, hint) => {
      const action = hint === 'offer' ? offered : hint;
      if (!action) return void toast(options);
      function choose(): void {
        dismiss(id);
        if (action === 'signIn') return void signIn();
        setResolvedLLMConfig('noteFormatting', ORVANE_CLOUD_SELECTION);
        toast({ title: t('orvaneCloud.chosen'), variant: 'success' });
      }
      const [label, smallPrint] =
        action === 'use'
          ? [t('orvaneCloud.actions.use'), t('orvaneCloud.privacy')]
          : [t('orvaneCloud.actions.signIn'), hint === 'offer' ? t('orvaneCloud.offerSignIn') : undefined];
      const id = toast({
        ...options,
        duration: WITH_A_BUTTON_MS,
        smallPrint,
        action: <ToastActionButton onClick={choose}>{label}</ToastActionButton>,
      });
    },
    [offered, t, toast, dismiss],
  );
}
