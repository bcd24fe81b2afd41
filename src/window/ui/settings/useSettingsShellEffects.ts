import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../../bridge/index.ts';
import { getSettings } from '../../settings/index.ts';
import { useToast } from '../kit/toasts/index.ts';

const PERMISSION_NOTICE_MS = 15_000;

/** What has to happen while the settings are open, whichever page they show. */
export function useSettingsShellEffects(): void {
  const { t } = useTranslation();
  const { toast } = useToast();

  useEffect(
    () =>
      bridge.onLinuxPttPermissionDenied(() => {
        toast({
          title: t('settingsPage.general.hotkey.linuxPttPermissionTitle'),
          description: t('settingsPage.general.hotkey.linuxPttPermissionDescription'),
          variant: 'destructive',
          duration: PERMISSION_NOTICE_MS,
        });
        getSettings().setActivationMode('tap');
      }),
    [t, toast],
  );
}
