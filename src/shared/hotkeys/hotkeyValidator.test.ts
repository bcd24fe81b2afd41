/*
 * Runs the validator and the normalizer over tables of hotkeys and compares the outcome for each
 * platform. A verdict folds a validation result into one word, so that a row can be checked as a
 * list of three. The last table covers the common spelling on which the search for duplicates and
 * reserved shortcuts rests.
 */
import { expect, test } from 'vitest';
import type { Platform } from '../platform.ts';
import { type ValidationErrorCode, validateHotkey } from './hotkeyValidator.ts';
import { normalizeHotkey } from './normalizeHotkey.ts';

/**
 * `no code` is a refusal that carries only the key of its text, as for an empty hotkey or a mouse
 * button off the Mac.
 */
type Verdict = ValidationErrorCode | 'valid' | 'no code';
const PLATFORMS: Platform[] = ['darwin', 'win32', 'linux'];
const verdict = (hotkey: string, platform: Platform): Verdict => {
  const { valid, errorCode } = validateHotkey(hotkey, platform);
  return valid ? 'valid' : (errorCode ?? 'no code');
};

test.each<[string, Verdict, Verdict?, Verdict?]>([
  ['', 'no code'],
  ['   ', 'no code'],
  [',', 'no code'],
  ['F8', 'valid'],
  ['Esc', 'valid'],
  ['K', 'NO_MODIFIER_OR_SPECIAL'],
  ['`', 'NO_MODIFIER_OR_SPECIAL'],
  ['Enter', 'NO_MODIFIER_OR_SPECIAL'],
  ['Control+,', 'valid'],
  ['Control++J', 'valid'],
  ['Control+Shift+Alt+K', 'TOO_MANY_KEYS'],
  ['LeftControl+RightControl', 'LEFT_RIGHT_MIX'],
  ['ControlLeft+Ctrl-Right', 'LEFT_RIGHT_MIX'],
  ['LeftShift+RightControl+K', 'valid'],
  ['Control+Alt', 'MODIFIER_ONLY_UNSUPPORTED', 'valid', 'valid'],
  ['RightOption', 'valid', 'valid', 'LEFT_MODIFIER_ONLY'],
  ['LeftOption', 'LEFT_MODIFIER_ONLY'],
  ['Shift', 'LEFT_MODIFIER_ONLY'],
  ['fn', 'LEFT_MODIFIER_ONLY'],
  ['GLOBE', 'valid', 'INVALID_GLOBE', 'INVALID_GLOBE'],
  ['Fn+F5', 'FN_COMBINATION_UNSUPPORTED'],
  ['MouseButton5', 'valid', 'no code', 'no code'],
  ['Control+MouseButton4', 'no code'],
  ['Super+C', 'RESERVED', 'valid', 'valid'],
  ['CommandOrControl+V', 'RESERVED'],
  ['PrintScreen', 'valid', 'RESERVED', 'RESERVED'],
  ['F8,F9', 'valid'],
  ['F8,Command+Q', 'RESERVED', 'valid', 'valid'],
])('%j is %s on a Mac, %s on Windows, %s on Linux', (hotkey, mac, windows = mac, linux = mac) => {
  // A row may leave out verdicts: both Windows and Linux then take the one of the Mac, so Linux
  // does not follow Windows.
  expect(PLATFORMS.map((platform) => verdict(hotkey, platform))).toEqual([mac, windows, linux]);
});

test('a hotkey in use is recognised however it is written', () => {
  expect(validateHotkey('ctrl+shift+k', 'linux', ['Control+Shift+K']).errorCode).toBe('DUPLICATE');
});

// Modifiers move ahead of the other keys wherever they were written, and `Super` is the same key
// as `Command` only on a Mac.
test.each([
  ['shift+cmdorctrl+k', 'Command+Shift+K', 'Control+Shift+K'],
  ['Super+Control', 'Control+Command', 'Control+Super'],
  ['k+Right_Option', 'RightOption+K', 'RightAlt+K'],
  ['arrowUp + ctrl', 'Control+Up', 'Control+Up'],
])('%s is one hotkey with %s on a Mac and %s on Linux', (hotkey, mac, linux) => {
  expect([normalizeHotkey(hotkey, 'darwin'), normalizeHotkey(hotkey, 'linux')]).toEqual([mac, linux]);
});
