import { isModifierOnlyHotkey, lacksMacReleaseSignal } from '../../shared/hotkeys/hotkeyClasses.ts';
import type { Platform } from '../../shared/platform.ts';
import type { DesktopShortcuts } from './desktopShortcuts.ts';

export const PUSH_TO_TALK_UNAVAILABLE = 'windows.pttUnavailable';

/** The key of the text that says why holding this hotkey cannot work here; null when it can. */
export function pushToTalkObstacle(
  hotkey: string | null,
  platform: Platform,
  desktop: DesktopShortcuts | null,
): string | null {
  if (hotkey !== null && platform === 'darwin' && lacksMacReleaseSignal(hotkey)) {
    return 'hotkey.errors.holdNeedsReleaseKey';
  }
  if (hotkey !== null && desktop && isModifierOnlyHotkey(hotkey)) return 'hotkey.errors.osReserved';
  return desktop && !desktop.reportsRelease() ? PUSH_TO_TALK_UNAVAILABLE : null;
}
