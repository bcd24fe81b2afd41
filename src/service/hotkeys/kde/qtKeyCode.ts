import { NAMED_KEYS, namedKey } from '../../../shared/hotkeys/namedKeys.ts';
import { normalizeHotkey } from '../../../shared/hotkeys/normalizeHotkey.ts';
import { type Modifier, readDesktopHotkey } from '../desktop/desktopHotkey.ts';

const QT_MODIFIERS: Record<Modifier, number> = {
  Shift: 0x02000000,
  Control: 0x04000000,
  Alt: 0x08000000,
  Super: 0x10000000,
};
const QT_MODIFIER_MASK = 0xfe000000;
const FIRST_FUNCTION_KEY = 0x01000030;
const LAST_CHARACTER = 0xffff;

/** Every program needs the first, and Plasma itself the second. */
const REFUSED = new Set(['Esc', 'PrintScreen']);

/** KDE takes keys that are pressed together as one number. Null where it is not known to have them. */
export function qtKeyCodeOf(keys: string): number | null {
  const read = readDesktopHotkey(keys);
  const key = read?.key == null ? 0 : keyNumber(read.key.toLowerCase());
  if (!read || key === null) return null;
  return read.modifiers.reduce((code, modifier) => code | QT_MODIFIERS[modifier], key);
}

/** Null for keys that no hotkey may take for good, too. */
export function convertToQtKeyCode(hotkey: string): number | null {
  const key = readDesktopHotkey(hotkey)?.key ?? '';
  return REFUSED.has(namedKey(key)?.name ?? '') ? null : qtKeyCodeOf(hotkey);
}

/** The hotkey of such a number, null where no hotkey has these keys. */
export function readQtKeyCode(code: number): string | null {
  const number = code & ~QT_MODIFIER_MASK;
  const modifiers = Object.entries(QT_MODIFIERS).flatMap(([name, bit]) => (code & bit ? name : []));
  const functionKey = `F${number - FIRST_FUNCTION_KEY + 1}`;
  const named = NAMED_KEYS.find(({ qt }) => qt === number)?.name;
  const keys = [named, functionKey, ...(number <= LAST_CHARACTER ? [String.fromCodePoint(number)] : [])];
  const hotkeys = keys.map((key) => normalizeHotkey([...modifiers, key].join('+'), 'linux'));
  return hotkeys.find((hotkey) => convertToQtKeyCode(hotkey) === code) ?? null;
}

export const isModifierOnly = (code: number): boolean => (code & ~QT_MODIFIER_MASK) === 0;

function keyNumber(name: string): number | null {
  const functionKey = /^f([1-9]|1[0-2])$/.exec(name)?.[1];
  if (functionKey) return FIRST_FUNCTION_KEY + Number(functionKey) - 1;
  // Signs have the number of their character, letters that of the upper case
  if (/^[^\p{C}\p{Z}]$/u.test(name)) {
    const upper = name.toUpperCase();
    return (upper.length > name.length ? name : upper).codePointAt(0) ?? null;
  }
  return namedKey(name)?.qt ?? null;
}
