import { type Modifier, readDesktopHotkey } from '../desktop/desktopHotkey.ts';
import { keysymOf } from '../desktop/keysyms.ts';

export interface HyprlandHotkey {
  /** `CTRL SHIFT, Space`, as the classic configuration writes it. */
  bindKey: string;
  /** `CTRL + SHIFT + SPACE`, as the Lua configuration does. */
  luaKeys: string;
  /** The same for two hotkeys that the compositor takes for one. */
  canonicalBinding: string;
  modifierOnly: boolean;
}

const NAMES: Record<Modifier, string> = { Control: 'CTRL', Alt: 'ALT', Shift: 'SHIFT', Super: 'SUPER' };
const OWN_KEYS: Record<Modifier, string> = {
  Control: 'Control_L',
  Alt: 'Alt_L',
  Shift: 'Shift_L',
  Super: 'Super_L',
};
const KNOWN_KEYS =
  /^(?:F(?:[1-9]|1\d|2[0-4])|Space|Escape|Tab|Backspace|Delete|Insert|Home|End|Pause|Up|Down|Left|Right)$/i;

/** Null for a hotkey that the compositor cannot bind. Nothing else gets into the user's configuration. */
export function convertToHyprlandFormat(hotkey: string): HyprlandHotkey | null {
  const read = readDesktopHotkey(hotkey);
  if (!read) return null;
  const modifiers = [...read.modifiers];
  const key = read.key === null ? ownKeyOf(modifiers.pop()) : keyName(read.key);
  if (key === null) return null;
  const names = modifiers.map((modifier) => NAMES[modifier]);
  return {
    bindKey: `${names.join(' ')}, ${key}`,
    luaKeys: [...names, key].join(' + ').toUpperCase(),
    canonicalBinding: `${names.sort().join(' ')}, ${key.toLowerCase()}`,
    modifierOnly: read.key === null,
  };
}

const ownKeyOf = (modifier?: Modifier): string | null => (modifier ? OWN_KEYS[modifier] : null);
const keyName = (key: string): string | null => {
  if (KNOWN_KEYS.test(key) || /^[a-z\d]$/i.test(key)) return key;
  return keysymOf(key);
};
