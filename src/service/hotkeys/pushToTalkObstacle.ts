import { isModifierOnlyHotkey, lacksMacReleaseSignal } from '../../shared/hotkeys/hotkeyClasses.ts';
import type { Platform } from '../../shared/platform.ts';
import type { DesktopShortcuts } from './desktopShortcuts.ts';

export const PUSH_TO_TALK_UNAVAILABLE = 'windows.pttUnavailable';

export interface PushToTalkFacts {
  platform: Platform;
  desktop: DesktopShortcuts | null;
  /** A key listener is at hand, which alone sees a release where neither the desktop nor the shell tells it. */
  canWatchKeys: boolean;
}

/** The key of the text that says why holding this hotkey cannot work here; null when it can. */
export function pushToTalkObstacle(hotkey: string | null, facts: PushToTalkFacts): string | null {
  const { platform, desktop, canWatchKeys } = facts;
  if (platform === 'darwin') {
    return hotkey !== null && lacksMacReleaseSignal(hotkey) ? 'hotkey.errors.holdNeedsReleaseKey' : null;
  }
  if (!desktop) return canWatchKeys ? null : PUSH_TO_TALK_UNAVAILABLE;
  if (hotkey !== null && isModifierOnlyHotkey(hotkey)) return 'hotkey.errors.osReserved';
  return desktop.supportsPushToTalk() ? null : PUSH_TO_TALK_UNAVAILABLE;
}
