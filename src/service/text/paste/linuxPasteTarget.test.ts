import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { classifyPasteTarget } from './linuxPasteTarget.ts';
import { LINUX_TERMINAL_CLASSES } from './terminalSignature.ts';

const x11 = { isWayland: false, windowClass: null, program: null, isWebShell: false };

it.each([
  [{ windowClass: 'mousepad' }, 'plain'],
  [{ windowClass: 'kitty' }, 'terminal'],
  [{ program: 'kitty' }, 'terminal'],
  [{ windowClass: 'org.wezfurlong.wezterm' }, 'terminal'],
  [{ windowClass: 'cool-retro-term' }, 'terminal'],
  [{ windowClass: 'hyperspace' }, 'plain'],
  [{ program: 'konsole' }, 'insert'],
  [{ windowClass: 'xterm' }, 'insert'],
  [{ windowClass: 'code', isWebShell: true }, 'insert'],
  [{}, 'plain'],
  [{ isWayland: true }, 'insert'],
])('gives %j the keys "%s"', (facts, chord) => {
  expect(classifyPasteTarget({ ...x11, ...facts }).chord).toBe(chord);
});

it('shares its list of terminals with the helper program', () => {
  const source = readFileSync(
    new URL('../../../../native/linux-fast-paste/target.c', import.meta.url),
    'utf8',
  );
  const list = /terminals\[\] = \{([^}]*)\}/.exec(source)?.[1] ?? '';
  expect(list.match(/[^"\s,]+/g)).toEqual([...LINUX_TERMINAL_CLASSES]);
});
