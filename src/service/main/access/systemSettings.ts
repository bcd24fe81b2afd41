import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Translate } from '../../../shared/translate.ts';
import { toIpcFailure } from '../ipcFailure.ts';

const PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_';

/** Each pane's address; a platform without one has no such pane. */
const PANES = {
  microphone: { darwin: `${PRIVACY}Microphone`, win32: 'ms-settings:privacy-microphone' },
  sound: { darwin: 'x-apple.systempreferences:com.apple.preference.sound?input', win32: 'ms-settings:sound' },
  accessibility: { darwin: `${PRIVACY}Accessibility` },
  systemAudio: { darwin: `${PRIVACY}ScreenCapture` },
  screenRecording: { darwin: `${PRIVACY}ScreenCapture` },
  loginItems: {
    darwin: 'x-apple.systempreferences:com.apple.LoginItems-Settings.extension',
    win32: 'ms-settings:startupapps',
  },
} as const satisfies Record<string, Partial<Record<Platform, string>>>;

export type SettingsPane = keyof typeof PANES;

interface SystemSettingsNeeds {
  platform: Platform;
  translate: Translate;
  openExternal(url: string): Promise<void>;
}

/** Opens a page of the system's own settings, or says what the user can do where there is none. */
export async function openSystemSettings(
  pane: SettingsPane,
  { platform, translate, openExternal }: SystemSettingsNeeds,
): Promise<IpcResult> {
  const addresses: Partial<Record<Platform, string>> = PANES[pane];
  const address = addresses[platform];
  if (!address) return { success: false, error: translate(`systemSettings.${pane}`) };
  try {
    await openExternal(address);
    return { success: true };
  } catch (error) {
    return toIpcFailure(error);
  }
}
