/*
 * Checks how a stored text is split into hotkeys, freed of blanks and repeats, and joined again.
 */
import { expect, test } from 'vitest';
import { parseHotkeyList, serializeHotkeyList } from './hotkeyList.ts';

// A comma counts as a key only where an empty piece follows the plus, so `Control+,F8` yields
// `Control+` and `F8`.
test.each([
  [null, []],
  ['', []],
  [' , ', []],
  [' F8 , F9,, F8', ['F8', 'F9']],
  ['Control+,,F8', ['Control+,', 'F8']],
  ['F8,Control+,', ['F8', 'Control+,']],
  ['Control+,F8', ['Control+', 'F8']],
  ['control+k,Control+K', ['control+k', 'Control+K']],
  [
    ['F8,F9', 'Control+,', 'F9'],
    ['F8', 'F9', 'Control+,'],
  ],
])('%j holds %j', (value, hotkeys) => {
  expect(parseHotkeyList(value)).toEqual(hotkeys);
});

test('the comma key survives storage', () => {
  expect(serializeHotkeyList(['Control+,', ' F8'])).toBe('Control+,,F8');
});
