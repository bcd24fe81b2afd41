import { NAMED_KEYS } from '../../shared/hotkeys/namedKeys.ts';
import type { Platform } from '../../shared/platform.ts';
import { bridge } from '../bridge/index.ts';

export type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

const numbered = (count: number, from: number, entry: (number: number) => [string, string]) =>
  Array.from({ length: count }, (_, index) => entry(from + index));

/** Keys that write a sign, by where a US keyboard has it. */
const SIGNS = {
  Backquote: '`',
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
};

/** What a hotkey calls each key that can be recorded, by its place on the keyboard. */
const KEY_CODE_MAP: ReadonlyMap<string, string> = new Map([
  ...[...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter): [string, string] => [`Key${letter}`, letter]),
  ...numbered(10, 0, (digit) => [`Digit${digit}`, `${digit}`]),
  ...numbered(24, 1, (number) => [`F${number}`, `F${number}`]),
  ...NAMED_KEYS.flatMap(
    ({ code, name, recorded = name }): Array<[string, string]> => (code ? [[code, recorded]] : []),
  ),
  ['NumpadEnter', 'Enter'],
  ...Object.entries(SIGNS),
]);

export type Modifier = 'Control' | 'Meta' | 'Alt' | 'Shift';

/** In the order in which a hotkey names them. X11 sets the flag of the Super key only after its own press. */
export function heldModifiers({ code, ctrlKey, metaKey, altKey, shiftKey }: KeyPress): Modifier[] {
  const held = { Control: ctrlKey, Meta: metaKey, Alt: altKey, Shift: shiftKey };
  return (['Control', 'Meta', 'Alt', 'Shift'] as const).filter(
    (modifier) => held[modifier] || code.startsWith(modifier),
  );
}

export function modifierName(modifier: Modifier, platform: Platform): string {
  if (modifier !== 'Meta') return modifier;
  return platform === 'darwin' ? 'Command' : 'Super';
}

/**
 * Linux binds a sign wherever the layout puts it: by its place, a German Z would be stored as Y, and Ü as [. With Shift
 * most keys write another sign, whose key is then named by its place.
 */
function keyBySymbol({ code, key, shiftKey }: KeyPress): string | undefined {
  if (key === 'Dead') return undefined;
  const hasOwnSign = /^\p{Script=Latin}$/u.test(key) || (/^[^\s\p{L}]$/u.test(key) && !shiftKey);
  if (!hasOwnSign || code.startsWith('Numpad')) return KEY_CODE_MAP.get(code);
  if (key === '+') return 'plus';
  const capital = key.toUpperCase();
  return capital.length === 1 ? capital : key; // ß has none
}

/** Null for a modifier, and for a key that cannot be bound. */
export function hotkeyFromKeyboardEvent(press: KeyPress, platform = bridge.getPlatform()): string | null {
  const key = platform === 'linux' ? keyBySymbol(press) : KEY_CODE_MAP.get(press.code);
  return key
    ? [...heldModifiers(press).map((modifier) => modifierName(modifier, platform)), key].join('+')
    : null;
}
