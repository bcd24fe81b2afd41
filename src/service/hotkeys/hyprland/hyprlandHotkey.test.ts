/*
 * Pins down how a hotkey is spelled in both dialects, and which texts yield null.
 */
import { expect, test } from 'vitest';
import { convertToHyprlandFormat } from './hyprlandHotkey.ts';

// The first two rows differ in `bindKey`, which keeps the typed order, but share one
// `canonicalBinding`, whose modifiers are sorted.
test.each([
  ['CommandOrControl+Shift+Space', 'CTRL SHIFT, Space', 'CTRL + SHIFT + SPACE', 'CTRL SHIFT, space'],
  ['shift+ctrl+space', 'SHIFT CTRL, space', 'SHIFT + CTRL + SPACE', 'CTRL SHIFT, space'],
  // A comma as such would end the field
  ['Alt+,', 'ALT, comma', 'ALT + COMMA', 'ALT, comma'],
  ['Win+PageUp', 'SUPER, Page_Up', 'SUPER + PAGE_UP', 'SUPER, page_up'],
  ['F4', ', F4', 'F4', ', f4'],
  ['Control+Super', 'CTRL, Super_L', 'CTRL + SUPER_L', 'CTRL, super_l'],
])('%s is %j to the compositor', (hotkey, bindKey, luaKeys, canonicalBinding) => {
  expect(convertToHyprlandFormat(hotkey)).toMatchObject({ bindKey, luaKeys, canonicalBinding });
});

// A comma or a line break let through would add fields or whole lines to the configuration.
test.each(['Control', 'Fn+A', 'GLOBE', 'F25', 'Control+A, exec, rm', 'A\nbind = B', 'A+B', ''])(
  'cannot bind %j',
  (hotkey) => {
    expect(convertToHyprlandFormat(hotkey)).toBeNull();
  },
);
