import type { HotkeySlot } from '../../shared/hotkeys/hotkeyClasses.ts';
import { localHotkeyLabel } from '../../shared/hotkeys/keyNames.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Translate } from '../../shared/translate.ts';

export interface Refusal {
  /** For the user, in the interface language. */
  error: string;
  reason?:
    | 'slot_conflict'
    | 'already_registered'
    | 'os_reserved'
    | 'registration_failed'
    | 'fn_combination_unsupported';
  suggestions?: string[];
  /** Who holds the hotkey, where another slot does. */
  conflictSlot?: HotkeySlot;
}

export type RegistrationResult =
  | {
      success: true;
      /** The primary one. */
      hotkey: string;
      hotkeys: string[];
      /** Members of the list that could not be bound. */
      failures?: Array<Refusal & { hotkey: string }>;
    }
  | ({ success: false } & Refusal);

const SUGGESTED_HOTKEYS: Record<'single' | Platform, string[]> = {
  single: ['F8', 'F9', 'F10', 'Pause', 'ScrollLock'],
  darwin: ['Control+Alt', 'Alt+Command', 'Command+Shift+Space'],
  win32: ['Control+Super', 'Control+Alt', 'Control+Shift+K'],
  linux: ['Control+Super', 'Control+Shift+K', 'Super+Shift+R'],
};

/** At most three hotkeys of the same kind as the one that failed. */
export function getSuggestions(
  failedHotkey: string,
  platform: Platform,
  isFree: (hotkey: string) => boolean,
): string[] {
  const candidates = SUGGESTED_HOTKEYS[failedHotkey.includes('+') ? platform : 'single'];
  return candidates.filter((hotkey) => hotkey !== failedHotkey && isFree(hotkey)).slice(0, 3);
}

/** The user reads the keys as the rest of the application names them. */
export const refusalText = (
  text: string,
  hotkey: string,
  { platform, translate }: { platform: Platform; translate: Translate },
): string => translate(`hotkey.errors.${text}`, { hotkey: localHotkeyLabel(hotkey, platform, translate) });

export function withSuggestions(
  { error, suggestions = [] }: Refusal,
  { platform, translate }: { platform: Platform; translate: Translate },
): string {
  if (suggestions.length === 0) return error;
  const labels = suggestions.map((hotkey) => localHotkeyLabel(hotkey, platform, translate));
  const suggested = labels.join(translate('common.listSeparator'));
  return `${error} ${translate('hotkey.errors.trySuggestions', { suggestions: suggested })}`;
}
