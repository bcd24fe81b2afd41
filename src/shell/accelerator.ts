import { namedKey } from '../shared/hotkeys/namedKeys.ts';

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

const FIRST_FUNCTION_KEY = 0xffbe;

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
  const functionKey = /^f([1-9]|1\d|2[0-4])$/.exec(character)?.[1];
  return functionKey ? FIRST_FUNCTION_KEY + Number(functionKey) - 1 : (namedKey(name)?.keysym ?? null);
}
