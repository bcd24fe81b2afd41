import { normalizeModifier, splitTokens } from '../../../shared/hotkeys/normalizeHotkey.ts';

export type Modifier = 'Control' | 'Alt' | 'Shift' | 'Super';

/** A hotkey as Linux desktops know them. */
export interface DesktopHotkey {
  /** In the order in which they are written, without repeats. */
  modifiers: Modifier[];
  /** As it is written; null where two or more modifiers are all there is. */
  key: string | null;
}

const MODIFIERS: ReadonlyMap<string, Modifier> = new Map([
  ['Control', 'Control'],
  ['Alt', 'Alt'],
  ['Shift', 'Shift'],
  ['Super', 'Super'],
  ['Command', 'Super'],
]);

/**
 * Null for a hotkey that no desktop can bind. One unknown modifier refuses it all: what is left without it, a plain
 * letter perhaps, would be taken from every program.
 */
export function readDesktopHotkey(hotkey: string): DesktopHotkey | null {
  const modifiers = new Set<Modifier>();
  const keys: string[] = [];
  for (const token of splitTokens(hotkey)) {
    const name = normalizeModifier(token, 'linux');
    // Desktops know no sides
    const modifier = MODIFIERS.get(name?.replace(/^(?:Left|Right)/, '') ?? '');
    if (modifier) modifiers.add(modifier);
    else if (name === null) keys.push(token);
    else return null;
  }
  const [key = null] = keys;
  if (keys.length > 1 || (key === null && modifiers.size < 2)) return null;
  return { modifiers: [...modifiers], key };
}
