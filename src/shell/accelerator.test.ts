import { expect, it } from 'vitest';
import { parseAccelerator } from './accelerator.ts';

const read = (text: string) => {
  const parsed = parseAccelerator(text);
  return parsed && [...parsed.modifiers, parsed.keysym.toString(16)].join(' ');
};

it.each([
  ['F8', 'ffc5'],
  ['F24', 'ffd5'],
  ['Control+Alt+K', 'Control Alt 6b'],
  ['CommandOrControl+shift+k', 'Control Shift 6b'],
  ['Super+Space', 'Super 20'],
  ['Esc', 'ff1b'],
  ['ESCAPE', 'ff1b'],
  ['ArrowUp', 'ff52'],
  ['Scrolllock', 'ff14'],
  ['PrintScreen', 'ff61'],
  ['Alt+num5', 'Alt ffb5'],
  ['numadd', 'ffab'],
  ['Control+,', 'Control 2c'],
  ['Control++', 'Control 2b'],
  ['`', '60'],
])('reads %s', (text, expected) => expect(read(text)).toBe(expected));

it.each(['', 'Control', 'Control+Super', 'Control+', 'F25', 'F0', 'RightAlt+K', 'Control+Nothing', 'num12'])(
  'refuses "%s", which names no key that can be held',
  (text) => expect(read(text)).toBeNull(),
);
