import type { Environment } from '../../shared/brand.ts';
import type { Platform } from '../../shared/platform.ts';

/** Tried in this order when neither the user's hotkey nor the default can be bound. */
export const FALLBACK_HOTKEYS = ['F8', 'F9', 'Control+Shift+Space'] as const;

/** What dictation listens to when the user has chosen nothing. */
export function getEffectiveDefaultHotkey(
  platform: Platform,
  environment: Environment = process.env,
): string {
  if (platform === 'darwin') return 'GLOBE';
  const isWayland = environment.XDG_SESSION_TYPE === 'wayland';
  const isGnome = /gnome|ubuntu|unity/i.test(environment.XDG_CURRENT_DESKTOP ?? '');
  // Neither X11 nor GNOME can bind modifiers without another key
  return platform === 'linux' && (isGnome || !isWayland) ? FALLBACK_HOTKEYS[0] : 'Control+Super';
}
