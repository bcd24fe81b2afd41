export const isCompoundHotkey = (hotkey: string | null | undefined): boolean =>
  hotkey?.includes('+') ?? false;

/** The last key and those before it, each as it is written. */
export function parseHotkey(hotkey: string | null | undefined): { modifiers: string[]; baseKey: string } {
  const modifiers = (hotkey ?? '').split('+');
  const baseKey = modifiers.pop() ?? '';
  return { modifiers, baseKey };
}

/** Only whether no key of it is missing. `validateHotkey` says whether it can work. */
export const isValidHotkeyFormat = (hotkey: string | null | undefined): boolean =>
  (hotkey ?? '').split('+').every((key) => key.trim() !== '');
