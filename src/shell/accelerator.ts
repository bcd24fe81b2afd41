export type Modifier = 'Shift' | 'Control' | 'Alt' | 'AltGr' | 'Super';

export interface Accelerator {
  modifiers: ReadonlySet<Modifier>;
  /** The key's symbol in X11's numbering: Latin letters and signs have their character's own number. */
  keysym: number;
}

const MODIFIERS: Readonly<Record<string, Modifier>> = {
  shift: 'Shift',
  control: 'Control',
  ctrl: 'Control',
  commandorcontrol: 'Control',
  cmdorctrl: 'Control',
  alt: 'Alt',
  option: 'Alt',
  altgr: 'AltGr',
  super: 'Super',
  meta: 'Super',
  win: 'Super',
  command: 'Super',
  cmd: 'Super',
};

const KEYS: Readonly<Record<string, number>> = {
  space: 0x20,
  plus: 0x2b,
  backspace: 0xff08,
  tab: 0xff09,
  enter: 0xff0d,
  return: 0xff0d,
  pause: 0xff13,
  scrolllock: 0xff14,
  escape: 0xff1b,
  esc: 0xff1b,
  home: 0xff50,
  left: 0xff51,
  arrowleft: 0xff51,
  up: 0xff52,
  arrowup: 0xff52,
  right: 0xff53,
  arrowright: 0xff53,
  down: 0xff54,
  arrowdown: 0xff54,
  pageup: 0xff55,
  pagedown: 0xff56,
  end: 0xff57,
  printscreen: 0xff61,
  insert: 0xff63,
  contextmenu: 0xff67,
  numlock: 0xff7f,
  nummult: 0xffaa,
  numadd: 0xffab,
  numsub: 0xffad,
  numdec: 0xffae,
  numdiv: 0xffaf,
  delete: 0xffff,
  capslock: 0xffe5,
  volumedown: 0x1008ff11,
  volumemute: 0x1008ff12,
  volumeup: 0x1008ff13,
  mediaplaypause: 0x1008ff14,
  mediastop: 0x1008ff15,
  mediaprevioustrack: 0x1008ff16,
  medianexttrack: 0x1008ff17,
};
const FIRST_FUNCTION_KEY = 0xffbe;
const FIRST_NUMPAD_DIGIT = 0xffb0;

/** Reads texts like `Control+Alt+K`, in any letter case. Null when they name no key beside modifiers. */
export function parseAccelerator(text: string): Accelerator | null {
  const names = text
    .trim()
    .replace(/(^|\+)\+$/, '$1plus') // the plus key itself: "Control++"
    .split('+');
  const key = names.pop() ?? '';
  const keysym = keysymOf(key.trim());
  const modifiers = names.map((name) => MODIFIERS[name.trim().toLowerCase()]);
  if (keysym === null || modifiers.includes(undefined)) return null;
  return { modifiers: new Set(modifiers as Modifier[]), keysym };
}

function keysymOf(name: string): number | null {
  const character = name.toLowerCase();
  if ([...character].length === 1) return character.codePointAt(0) ?? null;
  const numbered = /^(f|num)(\d{1,2})$/.exec(character);
  if (numbered) {
    const number = Number(numbered[2]);
    if (numbered[1] === 'f' && number >= 1 && number <= 24) return FIRST_FUNCTION_KEY + number - 1;
    if (numbered[1] === 'num' && number <= 9) return FIRST_NUMPAD_DIGIT + number;
    return null;
  }
  return KEYS[character] ?? null;
}
