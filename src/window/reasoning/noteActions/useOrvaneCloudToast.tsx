import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import { ORVANE_CLOUD_SELECTION, orvaneCloudAction } from '../../../shared/reasoning/orvaneCloud.ts';
import { signIn, useAccountState } from '../../account/accountStore.ts';
import { openSettings } from '../../panel/panelNavigation.ts';
import { setResolvedLLMConfig } from '../../settings/index.ts';
import { ToastActionButton, type ToastOptions, useToast } from '../../ui/kit/toasts/index.ts';
import type { OrvaneHint } from './actionProcessingStore.ts';

const WITH_A_BUTTON_MS = 10_000;

/**
 * Shows a toast, with a button that leads to the maker's cloud where the hint and the account allow one. `offer` says that
 * no model is chosen, so without a cloud the button leads to the settings.
 */
export function useOrvaneCloudToast(): (options: ToastOptions, hint?: OrvaneHint) => void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const offered = orvaneCloudAction(useAccountState());

  return useCallback(
    (options, hint) => {
      const action = hint === 'offer' ? (offered ?? 'settings') : hint;
      if (!action) return void toast(options);
      const { description, ...rest } = options;
      // Advice is no error text, to be copied for somebody else
      const shown =
        hint === 'offer' && description ? { ...rest, secondaryDescription: description } : options;
      function choose(): void {
        dismiss(id);
        if (action === 'settings') return void openSettings('notes');
        if (action === 'signIn') return void signIn();
        setResolvedLLMConfig('noteFormatting', ORVANE_CLOUD_SELECTION);
        toast({ title: t('orvaneCloud.chosen'), variant: 'success' });
      }
      const [label, smallPrint] = {
        settings: [t('settingsView.picker.title')],
        use: [t('orvaneCloud.actions.use'), t('orvaneCloud.privacy')],
        signIn: [
          t('orvaneCloud.actions.signIn'),
          hint === 'offer' ? t('orvaneCloud.offerSignIn') : undefined,
        ],
      }[action];
      const id = toast({
        ...shown,
        duration: WITH_A_BUTTON_MS,
        smallPrint,
        action: <ToastActionButton onClick={choose}>{label}</ToastActionButton>,
      });
    },
    [offered, t, toast, dismiss],
  );
}
