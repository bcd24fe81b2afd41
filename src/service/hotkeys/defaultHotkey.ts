import type { Environment } from '../../shared/brand.ts';
import { defaultHotkeyOf } from '../../shared/hotkeys/hotkeyLabels.ts';
import type { Platform } from '../../shared/platform.ts';
import { isGnome, isWayland } from './desktop/desktopSession.ts';

/** Tried in this order when neither the user's hotkey nor the default can be bound. */
export const FALLBACK_HOTKEYS = ['F8', 'F9', 'Control+Shift+Space'] as const;

/** What dictation listens to when the user has chosen nothing. */
export function getEffectiveDefaultHotkey(
  platform: Platform,
  environment: Environment = process.env,
): string {
  // Neither X11 nor GNOME can bind modifiers without another key
  const needsWholeKey = platform === 'linux' && (isGnome(environment) || !isWayland(environment));
  return needsWholeKey ? FALLBACK_HOTKEYS[0] : defaultHotkeyOf(platform);
}
