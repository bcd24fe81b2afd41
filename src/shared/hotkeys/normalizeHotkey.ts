import type { Platform } from '../platform.ts';
import { namedKey } from './namedKeys.ts';

type ModifierFamily = 'control' | 'alt' | 'shift' | 'command' | 'super';
type Side = 'left' | 'right';

const MODIFIER_ORDER = ['Control', 'Command', 'Alt', 'Shift', 'Super', 'Fn'];

const FAMILIES: Readonly<Record<string, ModifierFamily>> = {
  control: 'control',
  ctrl: 'control',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
  command: 'command',
  cmd: 'command',
  super: 'super',
  meta: 'super',
  win: 'super',
};
const FAMILY_NAMES = Object.keys(FAMILIES).join('|');
const SIDED_MODIFIER = new RegExp(`^(?:(left|right)(${FAMILY_NAMES})|(${FAMILY_NAMES})(left|right))$`);

/** Only the listener of a Mac tells of these. */
const MAC_KEYS: Readonly<Record<string, string>> = {
  globe: 'GLOBE',
  fn: 'Fn',
  mousebutton4: 'MouseButton4',
  mousebutton5: 'MouseButton5',
};

/** One text for every way to write a hotkey, so that equal hotkeys compare equal. */
export function normalizeHotkey(hotkey: string, platform: Platform): string {
  const modifiers: string[] = [];
  const keys: string[] = [];
  for (const token of splitTokens(hotkey)) {
    const modifier = normalizeModifier(token, platform);
    if (modifier === null) keys.push(normalizeKeyToken(token));
    else modifiers.push(modifier);
  }
  // Modifiers that name their side are not in the order and come first
  modifiers.sort((one, other) => MODIFIER_ORDER.indexOf(one) - MODIFIER_ORDER.indexOf(other));
  return [...modifiers, ...keys].join('+');
}

/** The keys of a hotkey as written, without blanks and empty pieces. */
export const splitTokens = (hotkey: string): string[] =>
  hotkey
    .split('+')
    .map((token) => token.trim())
    .filter((token) => token !== '');

/** Null for a key that is no modifier. */
export function normalizeModifier(token: string, platform: Platform): string | null {
  const isMac = platform === 'darwin';
  const name = token.replace(/\s/g, '').toLowerCase();
  if (name === 'fn') return 'Fn';
  if (name === 'commandorcontrol' || name === 'cmdorctrl') return isMac ? 'Command' : 'Control';
  const labels: Record<ModifierFamily, string> = {
    control: 'Control',
    alt: 'Alt',
    shift: 'Shift',
    command: 'Command',
    super: isMac ? 'Command' : 'Super',
  };
  const family = Object.hasOwn(FAMILIES, name) && FAMILIES[name];
  if (family) return labels[family];
  const sided = readSidedModifier(token);
  if (sided === null) return null;
  const side = sided.side === 'left' ? 'Left' : 'Right';
  return side + (isMac && sided.family === 'alt' ? 'Option' : labels[sided.family]);
}

/** `RightControl`, `Control-Right` and `right_ctrl` all name one physical key. */
export function readSidedModifier(token: string): { side: Side; family: ModifierFamily } | null {
  const match = SIDED_MODIFIER.exec(token.replace(/[-_\s]/g, '').toLowerCase());
  if (!match) return null;
  const side = (match[1] ?? match[4]) as Side;
  return { side, family: FAMILIES[(match[2] ?? match[3]) as string] as ModifierFamily };
}

export function normalizeKeyToken(token: string): string {
  const key = token.replace(/\s/g, '');
  const name = namedKey(key)?.name ?? MAC_KEYS[key.toLowerCase()];
  if (name) return name;
  const capital = key.toUpperCase();
  const hasCapital = capital.length === 1; // ß has none
  return hasCapital || /^f\d{1,2}$/i.test(key) ? capital : key;
}
