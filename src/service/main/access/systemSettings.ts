import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Translate } from '../../../shared/translate.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';

const PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_';

/** Each pane's address; a platform without one has no such pane. */
const SYSTEM_SETTINGS_URLS = {
  microphone: { darwin: `${PRIVACY}Microphone`, win32: 'ms-settings:privacy-microphone' },
  sound: { darwin: 'x-apple.systempreferences:com.apple.preference.sound?input', win32: 'ms-settings:sound' },
  accessibility: { darwin: `${PRIVACY}Accessibility` },
  systemAudio: { darwin: `${PRIVACY}ScreenCapture` },
  screenRecording: { darwin: `${PRIVACY}ScreenCapture` },
  calendars: { darwin: `${PRIVACY}Calendars` },
  loginItems: {
    darwin: 'x-apple.systempreferences:com.apple.LoginItems-Settings.extension',
    win32: 'ms-settings:startupapps',
  },
} as const satisfies Record<string, Partial<Record<Platform, string>>>;

export type SettingsPane = keyof typeof SYSTEM_SETTINGS_URLS;

interface SystemSettingsNeeds {
  platform: Platform;
  translate: Translate;
  openExternal(url: string): Promise<void>;
  logger: Logger;
}

/** Only macOS guards calendars, so no other system's user ever comes to read about them. */
const refusalOf = (pane: SettingsPane, translate: Translate): string =>
  pane === 'calendars'
    ? 'calendars settings are not available on this platform.'
    : translate(`systemSettings.${pane}`);

/** Opens a page of the system's own settings, or says what the user can do where there is none. */
export async function openSystemSettings(
  pane: SettingsPane,
  { platform, translate, openExternal, logger }: SystemSettingsNeeds,
): Promise<IpcResult> {
  const addresses: Partial<Record<Platform, string>> = SYSTEM_SETTINGS_URLS[pane];
  const address = addresses[platform];
  if (!address) return { success: false, error: refusalOf(pane, translate) };
  try {
    await openExternal(address);
    return { success: true };
  } catch (error) {
    logger.error(`Failed to open ${pane} settings:`, error);
    return toIpcFailure(error);
  }
}
