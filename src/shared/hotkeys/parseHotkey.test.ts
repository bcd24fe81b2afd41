/*
 * Checks how a hotkey is taken apart at its plus signs, and that the suggested examples pass the
 * validator.
 */
import { expect, it } from 'vitest';
import { getValidExamples, validateHotkey } from './hotkeyValidator.ts';
import { isCompoundHotkey, isValidHotkeyFormat, parseHotkey } from './parseHotkey.ts';

// An empty piece makes a hotkey incomplete but still compound, as with `Control+` and
// `Control++K`.
it.each([
  ['Control+,', ['Control'], ',', true, true],
  ['GLOBE', [], 'GLOBE', false, true],
  ['Control+', ['Control'], '', true, false],
  ['Control++K', ['Control', ''], 'K', true, false],
  [null, [], '', false, false],
])('takes %s apart', (hotkey, modifiers, baseKey, isCompound, isWhole) => {
  expect([parseHotkey(hotkey), isCompoundHotkey(hotkey), isValidHotkeyFormat(hotkey)]).toEqual([
    { modifiers, baseKey },
    isCompound,
    isWhole,
  ]);
});

it.each(['darwin', 'win32', 'linux'] as const)('gives only examples that %s accepts', (platform) => {
  // Comparing the refused examples with an empty list makes a failure show which ones they are.
  expect(getValidExamples(platform).filter((hotkey) => !validateHotkey(hotkey, platform).valid)).toEqual([]);
});
