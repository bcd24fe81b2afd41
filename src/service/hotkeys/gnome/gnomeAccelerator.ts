import { normalizeHotkey } from '../../../shared/hotkeys/normalizeHotkey.ts';
import { type Modifier, readDesktopHotkey } from '../desktop/desktopHotkey.ts';
import { keyOfKeysym, keysymOf } from '../desktop/keysyms.ts';

const TAGS: Record<Modifier, string> = {
  Control: '<Control>',
  Alt: '<Alt>',
  Shift: '<Shift>',
  Super: '<Super>',
};
const PORTAL_MODIFIER_NAMES: Record<Modifier, string> = {
  Control: 'CTRL',
  Alt: 'ALT',
  Shift: 'SHIFT',
  Super: 'LOGO',
};

/** Hotkeys name the keys of a US keyboard, GNOME the character that comes out: with Shift held, another one. */
const SHIFTED_PUNCTUATION_TO_GNOME_KEY_MAP: ReadonlyMap<string, string> = new Map([
  ['`', 'asciitilde'],
  ['1', 'exclam'],
  ['2', 'at'],
  ['3', 'numbersign'],
  ['4', 'dollar'],
  ['5', 'percent'],
  ['6', 'asciicircum'],
  ['7', 'ampersand'],
  ['8', 'asterisk'],
  ['9', 'parenleft'],
  ['0', 'parenright'],
  ['-', 'underscore'],
  ['=', 'plus'],
  ['[', 'braceleft'],
  [']', 'braceright'],
  ['\\', 'bar'],
  [';', 'colon'],
  ["'", 'quotedbl'],
  [',', 'less'],
  ['.', 'greater'],
  ['/', 'question'],
]);

/** `<Control><Alt>k`, as GNOME keeps its keybindings. Null for a hotkey that they cannot hold. */
export function convertToGnomeFormat(hotkey: string): string | null {
  const { modifiers, key } = readDesktopHotkey(hotkey) ?? NO_KEY;
  if (key === null) return null;
  const shifted = modifiers.includes('Shift') ? SHIFTED_PUNCTUATION_TO_GNOME_KEY_MAP.get(key) : undefined;
  const keysym = shifted ?? gnomeKeyOf(key);
  if (keysym === null) return null;
  const tags = modifiers.filter((modifier) => !(shifted && modifier === 'Shift')).map((name) => TAGS[name]);
  return tags.join('') + keysym;
}

/** The hotkey of such a text, null where no hotkey has these keys. */
export function readGnomeFormat(accelerator: string): string | null {
  const tags = normalizeAccelerator(accelerator).match(/(?<=<)\w+/g) ?? [];
  const hotkey = [...tags, keyOfKeysym(accelerator.replace(/<\w+>/g, ''))].join('+');
  const isTheSame =
    normalizeAccelerator(convertToGnomeFormat(hotkey) ?? '') === normalizeAccelerator(accelerator);
  return isTheSame ? normalizeHotkey(hotkey, 'linux') : null;
}

/** `<Primary><Alt>K` and `<Alt><Control>k` are the same keys. */
export function normalizeAccelerator(accelerator: string): string {
  const modifiers = accelerator.toLowerCase().match(/<\w+>/g) ?? [];
  const key = accelerator.replace(/<\w+>/g, '').toLowerCase();
  return [...modifiers.map((name) => name.replace(/primary|ctrl/, 'control')).sort(), key].join('');
}

/** `CTRL+ALT+k`, as the desktop's portal is asked for a shortcut. */
export function convertToPortalFormat(hotkey: string): string | null {
  const { modifiers, key } = readDesktopHotkey(hotkey) ?? NO_KEY;
  const keysym = key === null ? null : gnomeKeyOf(key);
  return keysym && [...modifiers.map((name) => PORTAL_MODIFIER_NAMES[name]), keysym].join('+');
}

const NO_KEY = { modifiers: [], key: null };

const gnomeKeyOf = (key: string): string | null =>
  /^f(?:[1-9]|1\d|2[0-4])$/i.test(key) ? key.toUpperCase() : keysymOf(key);
