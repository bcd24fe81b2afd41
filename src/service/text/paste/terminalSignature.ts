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
  'footclient',
  'stterm',
] as const;

/** Those that are never on the accessibility bus, by the whole names of their processes, unlike the above. */
export const HIDDEN_TERMINALS =
  /^(alacritty|contour|foot|footclient|kitty|konsole|qterminal|rio|wezterm-gui|yakuake)$/m;

const TERMINAL_SIGNATURES: readonly string[] = [...LINUX_TERMINAL_CLASSES, 'iterm'];

/** Names of up to four letters stand inside too many others: "st" in "Postman", "foot" in "football". */
const SHORT_NAME = 4;

const isNamed = (name: string, words: readonly string[], part: string) =>
  part.length <= SHORT_NAME ? words.includes(part) : name.includes(part);

/** Told from the class of a window or the name of a program. */
export function isTerminalSignature(signature: string | null | undefined): boolean {
  const name = signature?.toLowerCase() ?? '';
  const words = name.split(/[^a-z]+/);
  return TERMINAL_SIGNATURES.some((part) => isNamed(name, words, part));
}
