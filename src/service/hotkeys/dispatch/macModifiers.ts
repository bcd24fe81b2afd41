/** By the names under which the listener on a Mac reports that a modifier was let go. */
const NAMES: Readonly<Record<string, readonly string[]>> = {
  command: ['Command', 'Cmd', 'RightCommand', 'RightCmd', 'CommandOrControl', 'Super', 'Meta'],
  control: ['Control', 'Ctrl', 'RightControl', 'RightCtrl'],
  option: ['Alt', 'Option', 'RightAlt', 'RightOption'],
  shift: ['Shift', 'RightShift'],
  fn: ['Fn', 'GLOBE'],
};

/** The modifiers of a combination. Letting go of any of them ends a hold: the last key reports no release. */
export function getMacRequiredModifiers(hotkey: string): ReadonlySet<string> {
  const parts = hotkey.split('+').map((part) => part.trim());
  const modifiers = Object.entries(NAMES).filter(([, names]) => names.some((name) => parts.includes(name)));
  return new Set(modifiers.map(([modifier]) => modifier));
}
