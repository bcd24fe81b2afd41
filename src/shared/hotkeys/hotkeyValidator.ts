import type { Platform } from '../platform.ts';
import { isGlobeLikeHotkey, isMouseButtonHotkey, isUnsupportedFnCombination } from './hotkeyClasses.ts';
import { formatHotkeyLabelForPlatform } from './hotkeyLabels.ts';
import { parseHotkeyList } from './hotkeyList.ts';
import {
  normalizeHotkey,
  normalizeKeyToken,
  normalizeModifier,
  readSidedModifier,
  splitTokens,
} from './normalizeHotkey.ts';
import { RESERVED_SHORTCUTS } from './reservedShortcuts.ts';

export type ValidationErrorCode =
  | 'TOO_MANY_KEYS'
  | 'NO_MODIFIER_OR_SPECIAL'
  | 'LEFT_RIGHT_MIX'
  | 'LEFT_MODIFIER_ONLY'
  | 'DUPLICATE'
  | 'RESERVED'
  | 'INVALID_GLOBE'
  | 'FN_COMBINATION_UNSUPPORTED'
  | 'MODIFIER_ONLY_UNSUPPORTED';

export interface ValidationResult {
  valid: boolean;
  error?: string;
  errorCode?: ValidationErrorCode;
}

const VALID: ValidationResult = { valid: true };
const refuse = (error: string, errorCode?: ValidationErrorCode): ValidationResult => ({
  valid: false,
  error,
  ...(errorCode && { errorCode }),
});

const MAX_KEYS = 3;

/** What a hotkey must be like, for a list under a field that records one. */
export const VALIDATION_RULES = [
  'Uses three keys or fewer',
  'Includes at least one modifier or non-alphanumeric key',
  'Does not mix left and right versions of the same modifier',
  'Is not reserved by the system',
] as const;

const EXAMPLES: Readonly<Record<Platform, readonly string[]>> = {
  darwin: ['Control+Shift+K', 'Alt+F7', 'Command+Shift+9', 'Control+Space', 'Control+Alt+M', 'Shift+F9'],
  win32: ['Control+Shift+K', 'Alt+F7', 'Control+Space', 'Control+Alt+M', 'Shift+F9'],
  linux: [
    'Control+Super+K',
    'Control+Shift+K',
    'Super+Shift+R',
    'Control+Shift+Space',
    'Shift+F9',
    'Control+Super+M',
  ],
};

export const getValidExamples = (platform: Platform): readonly string[] => EXAMPLES[platform];

export const getReservedShortcuts = (platform: Platform): readonly string[] => RESERVED_SHORTCUTS[platform];
/** Keys that may stand alone: pressing them writes no text. */
const SPECIAL_KEYS: ReadonlySet<string> = new Set([
  'GLOBE',
  'Fn',
  'Esc',
  'Tab',
  'Space',
  'Backspace',
  'Insert',
  'Delete',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  'Left',
  'Right',
  'Up',
  'Down',
  'PrintScreen',
  'Pause',
  'ScrollLock',
  'NumLock',
  ...Array.from({ length: 24 }, (_, index) => `F${index + 1}`),
]);

/** Whether a hotkey, or each of a list, can work on this platform. The first rule that is broken gives the answer. */
export function validateHotkey(
  hotkey: string | null | undefined,
  platform: Platform,
  existing: readonly string[] = [],
): ValidationResult {
  // A text without a comma is one hotkey, blanks and all
  const hotkeys = hotkey?.includes(',') ? parseHotkeyList(hotkey) : [hotkey?.trim() ? hotkey : ''];
  if (!hotkeys[0]) return refuse('Please enter a valid shortcut.');
  const results = hotkeys.map((one) => validateOne(one, platform, existing));
  return results.find(({ valid }) => !valid) ?? VALID;
}

/** Null when the hotkey is valid. */
export function getValidationMessage(
  hotkey: string,
  platform: Platform,
  existing: readonly string[] = [],
): string | null {
  const { valid, error, errorCode } = validateHotkey(hotkey, platform, existing);
  if (valid) return null;
  if (errorCode === 'RESERVED') {
    return `${formatHotkeyLabelForPlatform(hotkey, platform)} is reserved by the system`;
  }
  return error ?? 'That shortcut is not supported';
}

function validateOne(hotkey: string, platform: Platform, existing: readonly string[]): ValidationResult {
  return (
    checkLoneKeys(hotkey, platform) ?? checkKeys(hotkey, platform) ?? checkUse(hotkey, platform, existing)
  );
}

/** Keys that only work by themselves, and only on a Mac. */
function checkLoneKeys(hotkey: string, platform: Platform): ValidationResult | null {
  const isMac = platform === 'darwin';
  if (isGlobeLikeHotkey(hotkey)) {
    return isMac ? VALID : refuse('The Globe/Fn key is only available on macOS.', 'INVALID_GLOBE');
  }
  if (isUnsupportedFnCombination(hotkey)) {
    return refuse('The Globe/Fn key can only be used by itself.', 'FN_COMBINATION_UNSUPPORTED');
  }
  if (isMouseButtonHotkey(hotkey)) {
    return isMac ? VALID : refuse('Mouse button hotkeys are currently supported on macOS only.');
  }
  return /mousebutton[45]/i.test(hotkey)
    ? refuse('Mouse button hotkeys cannot be combined with other keys.')
    : null;
}

function checkKeys(hotkey: string, platform: Platform): ValidationResult | null {
  const tokens = splitTokens(hotkey);
  if (tokens.length > MAX_KEYS) return refuse('Shortcuts are limited to three keys.', 'TOO_MANY_KEYS');
  if (isLeftRightMix(tokens)) {
    return refuse(
      'Do not mix left and right versions of the same modifier in one shortcut.',
      'LEFT_RIGHT_MIX',
    );
  }
  const modifiers = tokens.filter((token) => normalizeModifier(token, platform) !== null);
  if (modifiers.length === 0 && !tokens.some((token) => SPECIAL_KEYS.has(normalizeKeyToken(token)))) {
    return refuse(
      'Shortcuts must include a modifier or a non-alphanumeric key (like arrows, space, or function keys).',
      'NO_MODIFIER_OR_SPECIAL',
    );
  }
  return modifiers.length === tokens.length ? checkModifiersAlone(modifiers, platform) : null;
}

function checkModifiersAlone(modifiers: readonly string[], platform: Platform): ValidationResult | null {
  const isMac = platform === 'darwin';
  if (modifiers.length > 1) {
    if (!isMac) return null;
    return refuse(
      'Two-modifier shortcuts are not supported on macOS. Use a right-side modifier on its own (e.g. RightOption), or add a regular key.',
      'MODIFIER_ONLY_UNSUPPORTED',
    );
  }
  if (readSidedModifier(modifiers[0] ?? '')?.side !== 'right') {
    const other = isMac
      ? 'Or add a regular key (e.g., Control+Space).'
      : 'Or use two modifiers (e.g., Control+Alt).';
    return refuse(
      `Single modifier hotkeys must use the right-side key (e.g., RightOption). ${other}`,
      'LEFT_MODIFIER_ONLY',
    );
  }
  if (platform !== 'linux') return null;
  return refuse(
    'Right-side single modifier hotkeys are not supported on Linux. Use two modifiers (e.g., Control+Alt) instead.',
    'LEFT_MODIFIER_ONLY',
  );
}

function checkUse(hotkey: string, platform: Platform, existing: readonly string[]): ValidationResult {
  const keys = normalizeHotkey(hotkey, platform);
  const isAmong = (hotkeys: readonly string[]) =>
    hotkeys.some((other) => normalizeHotkey(other, platform) === keys);
  if (isAmong(existing)) return refuse('That shortcut is already in use.', 'DUPLICATE');
  if (isAmong(getReservedShortcuts(platform))) {
    return refuse('That shortcut is reserved by your system.', 'RESERVED');
  }
  return VALID;
}

function isLeftRightMix(tokens: readonly string[]): boolean {
  const sided = tokens.map(readSidedModifier).filter((modifier) => modifier !== null);
  const physical = new Set(sided.map(({ side, family }) => side + family));
  return physical.size > new Set(sided.map(({ family }) => family)).size;
}
