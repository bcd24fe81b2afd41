import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, useSettingsStore } from '../../settings/index.ts';
import { useToast } from '../kit/toasts/index.ts';

const PERMISSION_NOTICE_MS = 15_000;

/** What has to happen while the settings are open, whichever page they show. */
export function useSettingsShellEffects(): void {
  const { t } = useTranslation();
  const { toast } = useToast();
  const { notificationsEnabled, notifyMeetingDetection, notifyCalendarReminders, notifyCalendarCallsOnly } =
    useSettingsStore();

  useEffect(() => {
    bridge
      .syncNotificationPreferences({
        notificationsEnabled,
        notifyMeetingDetection,
        notifyCalendarReminders,
        notifyCalendarCallsOnly,
      })
      .catch((error) =>
        logger.warn('Failed to sync notification preferences', { error: messageOf(error) }, 'settings'),
      );
  }, [notificationsEnabled, notifyMeetingDetection, notifyCalendarReminders, notifyCalendarCallsOnly]);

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
