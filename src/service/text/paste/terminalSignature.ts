/** Terminals whose names don't end in "term" or "terminal". `native/linux-fast-paste` keeps the same list. */
export const LINUX_TERMINAL_CLASSES = [
  'konsole',
  'kitty',
  'alacritty',
  'terminator',
  'urxvt',
  'rxvt',
  'tilix',
  'terminology',
  'foot',
  'footclient',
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
  'termite',
  'ptyxis',
  'kgx',
  'org.gnome.console',
  'blackbox',
  'contour',
  'rio',
] as const;

/** Those that are never on the accessibility bus, by the whole names of their processes, unlike the above. */
export const HIDDEN_TERMINALS =
  /^(alacritty|contour|foot|footclient|kitty|konsole|qterminal|rio|wezterm-gui|yakuake)$/m;

/** Whole words, as "st" stands in "Postman", and "hyper" in "Hyperspace". */
const TERMINAL = new RegExp(
  `(?:(?<![a-z])(?:${LINUX_TERMINAL_CLASSES.join('|')})|term(?:inal)?)(?![a-z])`,
  'i',
);

/** Told from the class of a window or the name of a program. */
export const isTerminalSignature = (signature: string | null | undefined): boolean =>
  TERMINAL.test(signature ?? '');
