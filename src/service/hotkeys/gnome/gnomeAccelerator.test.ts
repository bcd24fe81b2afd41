import { expect, test } from 'vitest';
import { convertToGnomeFormat, convertToPortalFormat, readGnomeFormat } from './gnomeAccelerator.ts';

test.each([
  ['Control+Shift+Space', '<Control><Shift>space', 'CTRL+SHIFT+space'],
  ['Alt+PageUp', '<Alt>Page_Up', 'ALT+Page_Up'],
  ['Super+F13', '<Super>F13', 'LOGO+F13'],
  ['Esc', 'Escape', 'Escape'],
  ['Control+Ü', '<Control>udiaeresis', 'CTRL+udiaeresis'],
  ['Control+#', '<Control>numbersign', 'CTRL+numbersign'],
  ['Alt+ß', '<Alt>ssharp', 'ALT+ssharp'],
  ['Control+Š', '<Control>scaron', 'CTRL+scaron'],
  // With Shift held another character comes out
  ['Shift+1', 'exclam', 'SHIFT+1'],
  ['Control+Shift+/', '<Control>question', 'CTRL+SHIFT+slash'],
  ['Shift+A', '<Shift>a', 'SHIFT+a'],
  // A modifier by another name must not leave a bare letter, which would be taken from every program
  ['Win+K', '<Super>k', 'LOGO+k'],
  ['Option+K', '<Alt>k', 'ALT+k'],
  ['Command+K', '<Super>k', 'LOGO+k'],
  ['RightAlt+K', '<Alt>k', 'ALT+k'],
  ['Fn+K', null, null],
  ['Hyper+K', null, null],
  ['Control+Super', null, null],
  ['Control+constructor', null, null],
  ['', null, null],
])('%j is %j to the keybindings and %j to the portal', (hotkey, accelerator, trigger) => {
  expect([convertToGnomeFormat(hotkey), convertToPortalFormat(hotkey)]).toEqual([accelerator, trigger]);
});

test.each([
  ['F9', 'F9'],
  ['<Primary><Alt>k', 'Control+Alt+K'],
  ['<Super>Page_Up', 'Super+PageUp'],
  ['<Control>udiaeresis', 'Control+Ü'],
  ['XF86Tools', null],
])('%j of GNOME is the hotkey %j', (accelerator, hotkey) => {
  expect(readGnomeFormat(accelerator)).toBe(hotkey);
});
