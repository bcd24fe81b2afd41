/*
 * Looks up one of three settings pages by `kind`, asks the service to open it, and turns a failure
 * into a dialog. The dialog is optional: without `showAlertDialog` the promise still resolves and
 * the caller learns nothing of the failure.
 */
import type { TFunction } from 'i18next';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';
import type { ShowAlertDialog } from '../ui/kit/dialogs/index.ts';

const PAGES = {
  microphone: {
    open: bridge.openMicrophoneSettings,
    title: 'hooks.permissions.settingsTitles.microphone',
    failure: 'hooks.permissions.settingsErrors.unableToOpenMicrophone',
  },
  sound: {
    open: bridge.openSoundInputSettings,
    title: 'hooks.permissions.settingsTitles.sound',
    failure: 'hooks.permissions.settingsErrors.unableToOpenSound',
  },
  accessibility: {
    open: bridge.openAccessibilitySettings,
    title: 'hooks.permissions.settingsTitles.accessibility',
    failure: 'hooks.permissions.settingsErrors.unableToOpenAccessibility',
  },
};

/** Opens a page of the system's settings, or says why it stayed shut. */
export async function openSystemSettings(
  kind: keyof typeof PAGES,
  t: TFunction,
  showAlertDialog?: ShowAlertDialog,
): Promise<void> {
  const { open, title, failure } = PAGES[kind];
  try {
    const { success, error } = await open();
    // A refusal that the service reports is shown in its own words, under the translated title.
    if (!success && error) showAlertDialog?.({ title: t(title), description: error });
  } catch (error) {
    // A rejected call shows a translated sentence instead, while the raw message goes only to the
    // log.
    void logger.error(`Failed to open ${kind} settings:`, { error: messageOf(error) }, 'permissions');
    showAlertDialog?.({ title: t(title), description: t(failure) });
  }
}
