/*
 * Pins down how a written hotkey is labelled on each platform and how the `code` of a keyboard
 * event becomes the name of a sided modifier.
 */
import { expect, test } from 'vitest';
import { formatHotkeyLabelForPlatform, sidedModifierToken } from './hotkeyLabels.ts';

// Labels are looked up by exact spelling: `GLOBE` has one while `globe` passes through, and
// `ControlRight` stays as it is because the side must come first.
test.each([
  ['CommandOrControl+Shift+K', 'Cmd+Shift+K', 'Ctrl+Shift+K', 'Ctrl+Shift+K'],
  ['Control+Super', 'Ctrl+Cmd', 'Ctrl+Win', 'Ctrl+Super'],
  ['Control+Alt', 'Ctrl+Option', 'Ctrl+Alt', 'Ctrl+Alt'],
  ['Option+Win', 'Option+Super', 'Option+Win', 'Option+Super'],
  ['RightOption', 'Right Option', 'Right Alt', 'Right Alt'],
  ['LeftSuper', 'Left Cmd', 'Left Win', 'Left Super'],
  ['ControlRight', 'ControlRight', 'ControlRight', 'ControlRight'],
  ['Control+,', 'Ctrl+,', 'Ctrl+,', 'Ctrl+,'],
  ['GLOBE', 'Globe/Fn', 'Globe/Fn', 'Globe/Fn'],
  ['globe', 'globe', 'globe', 'globe'],
  ['mousebutton4', 'Mouse Button 4', 'Mouse Button 4', 'Mouse Button 4'],
  [' ', '', '', ''],
])('%s reads %s on a Mac, %s on Windows, %s on Linux', (hotkey, ...labels) => {
  const platforms = ['darwin', 'win32', 'linux'] as const;
  expect(platforms.map((platform) => formatHotkeyLabelForPlatform(hotkey, platform))).toEqual(labels);
});

// The `code` names the side last and the token names it first. A key outside the four modifier
// families gives null.
test.each([
  ['AltRight', 'RightOption', 'RightAlt'],
  ['MetaLeft', 'LeftCommand', 'LeftSuper'],
  ['ShiftLeft', 'LeftShift', 'LeftShift'],
  ['CapsLock', null, null],
])('the key %s is %s on a Mac and %s elsewhere', (code, mac, elsewhere) => {
  expect([sidedModifierToken(code, 'darwin'), sidedModifierToken(code, 'linux')]).toEqual([mac, elsewhere]);
});
