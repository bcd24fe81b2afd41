import { expect, it } from 'vitest';
import type { Platform } from '../../shared/platform.ts';
import { HotkeyChord } from './hotkeyChord.ts';
import { formatHotkeyParts } from './hotkeyParts.ts';

/** Presses the keys in order, holds them that long, and lets go of the last. As on X11, no key sets its own flag. */
function record(platform: Platform, codes: string[], heldMs: number, key = '') {
  const chord = new HotkeyChord(platform);
  for (const [index, code] of codes.entries()) {
    const holds = (modifier: string) => codes.slice(0, index).some((down) => down.startsWith(modifier));
    if (code === 'Globe') chord.globeDown();
    const flags = {
      ctrlKey: holds('Control'),
      metaKey: holds('Meta'),
      altKey: holds('Alt'),
      shiftKey: holds('Shift'),
    };
    const outcome =
      code !== 'Globe' && chord.keyDown({ code, key: index === codes.length - 1 ? key : '', ...flags }, 0);
    if (outcome) return outcome;
  }
  return codes.at(-1) === 'Globe' ? chord.globeUp() : chord.keyUp({ code: codes.at(-1) ?? '' }, heldMs);
}

it.each<[Platform, string[], number, string | null]>([
  ['win32', ['ShiftLeft', 'ControlLeft', 'KeyK'], 0, 'Control+Shift+K'],
  ['darwin', ['MetaLeft', 'Space'], 0, 'Command+Space'],
  ['linux', ['AltLeft', 'Numpad5'], 0, 'Alt+num5'],
  ['darwin', ['AltRight'], 5, 'RightOption'],
  ['linux', ['MetaLeft', 'ControlLeft'], 300, 'Control+Super'],
  ['linux', ['ControlLeft', 'AltLeft'], 150, null],
  ['linux', ['ShiftLeft'], 100, null],
  ['linux', ['ContextMenu'], 300, null],
  ['darwin', ['Globe'], 0, 'GLOBE'],
  ['darwin', ['Globe', 'KeyK'], 0, 'Fn+K'],
])('on %s records %j, held for %i ms, as %s', (platform, codes, heldMs, hotkey) => {
  expect(record(platform, codes, heldMs)).toEqual(hotkey && { kind: 'hotkey', hotkey });
});

it('names the right-hand key when a left modifier is held alone', () => {
  expect(record('linux', ['ShiftLeft'], 500)).toEqual({
    kind: 'lone-modifier',
    key: 'LeftShift',
    alternative: 'RightShift',
  });
});

it.each([
  ['BracketLeft', 'ü', 'Control+Ü'],
  ['Minus', 'ß', 'Control+ß'],
  ['BracketRight', '+', 'Control+plus'],
  ['Backslash', '#', 'Control+#'],
  ['Digit8', '8', 'Control+8'],
  ['Semicolon', 'ж', 'Control+;'],
])('on Linux the key in the place of %s that writes "%s" is %s', (code, key, hotkey) => {
  expect(record('linux', ['ControlLeft', code], 0, key)).toEqual({ kind: 'hotkey', hotkey });
});

it.each<[Platform, string, string]>([
  ['linux', 'z', 'Control+Z'],
  ['linux', 'н', 'Control+Y'],
  ['win32', 'z', 'Control+Y'],
])(
  'on %s records the key in the place of Y that writes "%s" as the system binds it',
  (platform, key, hotkey) => {
    expect(record(platform, ['ControlLeft', 'KeyY'], 0, key)).toEqual({ kind: 'hotkey', hotkey });
  },
);

it.each<[Platform, string, string, string]>([
  ['darwin', 'Command+Shift+K', '⌘ ⇧', 'K'],
  ['darwin', 'RightOption', '⌥', 'Right Option'],
  ['darwin', 'MouseButton4', '', 'Mouse 4'],
  ['win32', 'Control+Super', '', 'Ctrl + Win'],
])('on %s draws %s', (platform, hotkey, symbols, label) => {
  expect(formatHotkeyParts(hotkey, platform)).toEqual({ symbols, label, globe: false });
});
