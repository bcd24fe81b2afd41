/*
 * Decides whether a hotkey, or each one of a comma-separated list, can work on a platform, and
 * words a refusal for the user. A hotkey goes through three stages: keys that must stand alone,
 * the number and kind of its keys, then clashes with hotkeys in use and reserved shortcuts. A
 * stage returns null to hand over to the next, and the first other result ends the chain. Clashes
 * are sought between normalized texts, so `ctrl+shift+k` meets `Control+Shift+K`.
 */
import type { Platform } from '../platform.ts';
import type { Translate } from '../translate.ts';
import { isGlobeLikeHotkey, isMouseButtonHotkey, isUnsupportedFnCombination } from './hotkeyClasses.ts';
import { parseHotkeyList } from './hotkeyList.ts';
import { localHotkeyLabel } from './keyNames.ts';
import {
  normalizeHotkey,
  normalizeKeyToken,
  normalizeModifier,
  readSidedModifier,
  splitTokens,
} from './normalizeHotkey.ts';
import { getReservedShortcuts } from './reservedShortcuts.ts';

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
  /** Of the text that tells the user why not. */
  errorKey?: string;
  errorCode?: ValidationErrorCode;
}

const VALID: ValidationResult = { valid: true };
/**
 * Without a code the spread adds nothing, so the result has no `errorCode` property at all. The
 * text key is there for every refusal.
 */
const refuse = (reason: string, errorCode?: ValidationErrorCode): ValidationResult => ({
  valid: false,
  errorKey: `hotkeyInput.refusals.${reason}`,
  ...(errorCode && { errorCode }),
});

/**
 * Modifiers count too: `Control+Shift+Alt+K` has four keys and is refused.
 */
const MAX_KEYS = 3;

const MAC_EXAMPLES = [
  'Control+Shift+K',
  'Alt+F7',
  'Command+Shift+9',
  'Control+Space',
  'Control+Alt+M',
  'Shift+F9',
];
const WINDOWS_EXAMPLES = ['Control+Shift+K', 'Alt+F7', 'Control+Space', 'Control+Alt+M', 'Shift+F9'];
const LINUX_EXAMPLES = [
  'Control+Super+K',
  'Control+Shift+K',
  'Super+Shift+R',
  'Control+Shift+Space',
  'Shift+F9',
  'Control+Super+M',
];
/**
 * Every example has to pass `validateHotkey` on its own platform, which the tests of
 * `parseHotkey.ts` check.
 */
const EXAMPLES: Readonly<Record<Platform, readonly string[]>> = {
  darwin: MAC_EXAMPLES,
  win32: WINDOWS_EXAMPLES,
  linux: LINUX_EXAMPLES,
};

export const getValidExamples = (platform: Platform): readonly string[] => EXAMPLES[platform];

/** Keys that may stand alone: nobody writes, deletes or moves about in a text with them. */
const SPECIAL_KEYS: ReadonlySet<string> = new Set([
  'GLOBE',
  'Fn',
  'Esc',
  'Insert',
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
  // A lone `,` parses to an empty list and a blank text was replaced by an empty one, so both end
  // here.
  if (!hotkeys[0]) return refuse('empty');
  const results = hotkeys.map((one) => validateOne(one, platform, existing));
  // The first refusal in the order of the list speaks for the whole: on a Mac `F8,Command+Q` is
  // `RESERVED` because of its second hotkey.
  return results.find(({ valid }) => !valid) ?? VALID;
}

/** Null when the hotkey is valid. */
export function getValidationMessage(hotkey: string, platform: Platform, t: Translate): string | null {
  const { errorKey } = validateHotkey(hotkey, platform);
  return errorKey ? t(errorKey, { hotkey: localHotkeyLabel(hotkey, platform, t) }) : null;
}

/**
 * The lone keys have to come first. `normalizeModifier` takes Fn for a modifier, so `checkKeys`
 * would let `Fn+F5` through as a modifier with a key. `checkUse` never returns null and so closes
 * the chain.
 */
function validateOne(hotkey: string, platform: Platform, existing: readonly string[]): ValidationResult {
  return (
    checkLoneKeys(hotkey, platform) ?? checkKeys(hotkey, platform) ?? checkUse(hotkey, platform, existing)
  );
}

/** Keys that only work by themselves, and only on a Mac. */
function checkLoneKeys(hotkey: string, platform: Platform): ValidationResult | null {
  const isMac = platform === 'darwin';
  if (isGlobeLikeHotkey(hotkey)) {
    return isMac ? VALID : refuse('globeOnlyMac', 'INVALID_GLOBE');
  }
  if (isUnsupportedFnCombination(hotkey)) {
    return refuse('globeAlone', 'FN_COMBINATION_UNSUPPORTED');
  }
  if (isMouseButtonHotkey(hotkey)) {
    return isMac ? VALID : refuse('mouseOnlyMac');
  }
  // A mouse button on its own has been answered above, so a match here is part of something
  // longer, like `Control+MouseButton4`.
  return /mousebutton[45]/i.test(hotkey) ? refuse('mouseAlone') : null;
}

function checkKeys(hotkey: string, platform: Platform): ValidationResult | null {
  const tokens = splitTokens(hotkey);
  if (tokens.length > MAX_KEYS) return refuse('tooManyKeys', 'TOO_MANY_KEYS');
  if (isLeftRightMix(tokens)) {
    return refuse('leftRightMix', 'LEFT_RIGHT_MIX');
  }
  const modifiers = tokens.filter((token) => normalizeModifier(token, platform) !== null);
  // Tokens are normalized before the lookup, so `escape` is found as `Esc`. `K` is not in the set
  // and needs a modifier.
  if (modifiers.length === 0 && !tokens.some((token) => SPECIAL_KEYS.has(normalizeKeyToken(token)))) {
    // On many laptops that is what F8 sends without Fn
    const isMediaKey = /^(media|volume)/i.test(hotkey);
    return refuse(isMediaKey ? 'mediaKey' : 'needsModifier', 'NO_MODIFIER_OR_SPECIAL');
  }
  // Equal counts mean that there is no ordinary key. `Control+K` has one modifier among two tokens
  // and goes on to the next stage.
  return modifiers.length === tokens.length ? checkModifiersAlone(modifiers, platform) : null;
}

function checkModifiersAlone(modifiers: readonly string[], platform: Platform): ValidationResult | null {
  const isMac = platform === 'darwin';
  if (modifiers.length > 1) {
    // Elsewhere modifiers held together are enough, as in `Control+Super`, the default on Windows.
    if (!isMac) return null;
    return refuse('twoModifiersMac', 'MODIFIER_ONLY_UNSUPPORTED');
  }
  // A modifier that names no side is treated like a left one. `Shift` ends here, and so does `fn`
  // in lower case, which the exact comparison in `isGlobeLikeHotkey` does not catch.
  if (readSidedModifier(modifiers[0] ?? '')?.side !== 'right') {
    return refuse(isMac ? 'leftModifierMac' : 'leftModifier', 'LEFT_MODIFIER_ONLY');
  }
  if (platform !== 'linux') return null;
  // Linux refuses a lone right modifier as well. It shares the code with the left ones, and only
  // the text tells them apart.
  return refuse('rightModifierLinux', 'LEFT_MODIFIER_ONLY');
}

function checkUse(hotkey: string, platform: Platform, existing: readonly string[]): ValidationResult {
  // Both sides of the comparison must be normalized for the same platform: `Super+C` becomes
  // `Command+C` on a Mac but keeps its name elsewhere.
  const keys = normalizeHotkey(hotkey, platform);
  const isAmong = (hotkeys: readonly string[]) =>
    hotkeys.some((other) => normalizeHotkey(other, platform) === keys);
  // This comes before the reserved shortcuts, so a hotkey that is both in use and reserved is
  // reported as `DUPLICATE`.
  if (isAmong(existing)) return refuse('inUse', 'DUPLICATE');
  if (isAmong(getReservedShortcuts(platform))) {
    return refuse('reserved', 'RESERVED');
  }
  return VALID;
}

/**
 * True when one family appears with both sides. `LeftControl+RightControl` makes two physical keys
 * of one family, and 2 > 1. `LeftShift+RightControl` makes two of two families and is no mix.
 * Modifiers without a side are dropped before counting.
 */
function isLeftRightMix(tokens: readonly string[]): boolean {
  const sided = tokens.map(readSidedModifier).filter((modifier) => modifier !== null);
  const physical = new Set(sided.map(({ side, family }) => side + family));
  return physical.size > new Set(sided.map(({ family }) => family)).size;
}
