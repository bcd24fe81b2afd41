import type { Platform } from '../../shared/platform.ts';

const DEFAULT_MAC_DICTATION_HOTKEY = 'RightOption';

interface HotkeySoFar {
  platform: Platform;
  savedHotkey: string;
  platformDefault: string;
  /** The user chose the saved one. */
  confirmed: boolean;
}

/** The hotkey that the first run starts from. */
export function resolveInitialDictationHotkey({
  platform,
  savedHotkey,
  platformDefault,
  confirmed,
}: HotkeySoFar): string {
  if (platform !== 'darwin') return savedHotkey || platformDefault;
  return savedHotkey && (confirmed || savedHotkey !== platformDefault)
    ? savedHotkey
    : DEFAULT_MAC_DICTATION_HOTKEY;
}

export function recommendedDictationHotkeys(platform: Platform, platformDefault: string): string[] {
  if (platform === 'darwin') return [DEFAULT_MAC_DICTATION_HOTKEY, 'GLOBE', 'Control+R'];
  return platform === 'win32' ? ['RightControl', platformDefault] : [platformDefault];
}
