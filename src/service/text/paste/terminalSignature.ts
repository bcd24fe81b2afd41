/** Parts of the names under which terminals open their windows. `native/linux-fast-paste` keeps the same list. */
export const LINUX_TERMINAL_CLASSES = [
  'konsole',
  'gnome-terminal',
  'terminal',
  'kitty',
  'alacritty',
  'terminator',
  'xterm',
  'urxvt',
  'rxvt',
  'tilix',
  'terminology',
  'wezterm',
  'foot',
  'st',
  'yakuake',
  'ghostty',
  'guake',
  'tilda',
  'hyper',
  'tabby',
  'sakura',
  'warp',
  'termius',
  'waveterm',
  'ptyxis',
  'kgx',
  'org.gnome.console',
] as const;

const TERMINAL_SIGNATURES: readonly string[] = [...LINUX_TERMINAL_CLASSES, 'iterm'];

/** Told from the class of a window or the name of a program. */
export function isTerminalSignature(signature: string | null | undefined): boolean {
  const name = signature?.toLowerCase() ?? '';
  return TERMINAL_SIGNATURES.some((part) => name.includes(part));
}
