// What everybody calls the keys that write no sign of their own. F1 to F24 are called so everywhere.
// `native/linux-key-listener.c` has a list of its own, which must know these names too.

interface NamedKey {
  /** As hotkeys are compared. */
  name: string;
  /** Other ways to write it, in lower case. */
  aliases?: readonly string[];
  /** Its place on the keyboard, as browsers call it. Without one it can't be recorded. */
  code?: string;
  /** As a recorded hotkey has it, where that is not the name. */
  recorded?: string;
  /** X11's number for it. */
  keysym: number;
  /** And X11's name, by which desktops bind it. */
  x11?: string;
  qt?: number;
}

export const NAMED_KEYS: readonly NamedKey[] = [
  { name: 'Space', code: 'Space', keysym: 0x20, x11: 'space', qt: 0x20 },
  { name: '`', aliases: ['backquote', 'grave'], keysym: 0x60, x11: 'grave', qt: 0x60 },
  { name: 'plus', keysym: 0x2b, x11: 'plus', qt: 0x2b },
  { name: 'Backspace', code: 'Backspace', keysym: 0xff08, x11: 'BackSpace', qt: 0x01000003 },
  { name: 'Tab', code: 'Tab', keysym: 0xff09, x11: 'Tab', qt: 0x01000001 },
  { name: 'Enter', code: 'Enter', keysym: 0xff0d, x11: 'Return', qt: 0x01000005 },
  { name: 'Return', keysym: 0xff0d, x11: 'Return', qt: 0x01000004 },
  { name: 'Pause', code: 'Pause', keysym: 0xff13, x11: 'Pause', qt: 0x01000008 },
  {
    name: 'ScrollLock',
    code: 'ScrollLock',
    recorded: 'Scrolllock',
    keysym: 0xff14,
    x11: 'Scroll_Lock',
    qt: 0x01000026,
  },
  { name: 'Esc', aliases: ['escape'], code: 'Escape', keysym: 0xff1b, x11: 'Escape', qt: 0x01000000 },
  { name: 'Home', code: 'Home', keysym: 0xff50, x11: 'Home', qt: 0x01000010 },
  { name: 'Left', aliases: ['arrowleft'], code: 'ArrowLeft', keysym: 0xff51, x11: 'Left', qt: 0x01000012 },
  { name: 'Up', aliases: ['arrowup'], code: 'ArrowUp', keysym: 0xff52, x11: 'Up', qt: 0x01000013 },
  {
    name: 'Right',
    aliases: ['arrowright'],
    code: 'ArrowRight',
    keysym: 0xff53,
    x11: 'Right',
    qt: 0x01000014,
  },
  { name: 'Down', aliases: ['arrowdown'], code: 'ArrowDown', keysym: 0xff54, x11: 'Down', qt: 0x01000015 },
  { name: 'PageUp', aliases: ['pgup'], code: 'PageUp', keysym: 0xff55, x11: 'Page_Up', qt: 0x01000016 },
  {
    name: 'PageDown',
    aliases: ['pgdown'],
    code: 'PageDown',
    keysym: 0xff56,
    x11: 'Page_Down',
    qt: 0x01000017,
  },
  { name: 'End', code: 'End', keysym: 0xff57, x11: 'End', qt: 0x01000011 },
  {
    name: 'PrintScreen',
    aliases: ['print'],
    code: 'PrintScreen',
    keysym: 0xff61,
    x11: 'Print',
    qt: 0x01000009,
  },
  { name: 'Insert', aliases: ['ins'], code: 'Insert', keysym: 0xff63, x11: 'Insert', qt: 0x01000006 },
  { name: 'Delete', aliases: ['del'], code: 'Delete', keysym: 0xffff, x11: 'Delete', qt: 0x01000007 },
  { name: 'ContextMenu', keysym: 0xff67 },
  { name: 'NumLock', code: 'NumLock', recorded: 'Numlock', keysym: 0xff7f },
  { name: 'CapsLock', keysym: 0xffe5 },
  { name: 'nummult', code: 'NumpadMultiply', keysym: 0xffaa },
  { name: 'numadd', code: 'NumpadAdd', keysym: 0xffab },
  { name: 'numsub', code: 'NumpadSubtract', keysym: 0xffad },
  { name: 'numdec', code: 'NumpadDecimal', keysym: 0xffae },
  { name: 'numdiv', code: 'NumpadDivide', keysym: 0xffaf },
  ...Array.from({ length: 10 }, (_, digit) => ({
    name: `num${digit}`,
    code: `Numpad${digit}`,
    keysym: 0xffb0 + digit,
  })),
  { name: 'VolumeDown', keysym: 0x1008ff11 },
  { name: 'VolumeMute', keysym: 0x1008ff12 },
  { name: 'VolumeUp', keysym: 0x1008ff13 },
  { name: 'MediaPlayPause', code: 'MediaPlayPause', keysym: 0x1008ff14 },
  { name: 'MediaStop', code: 'MediaStop', keysym: 0x1008ff15 },
  { name: 'MediaPreviousTrack', code: 'MediaTrackPrevious', keysym: 0x1008ff16 },
  { name: 'MediaNextTrack', code: 'MediaTrackNext', keysym: 0x1008ff17 },
];

const BY_NAME: ReadonlyMap<string, NamedKey> = new Map(
  NAMED_KEYS.flatMap((key) => [key.name.toLowerCase(), ...(key.aliases ?? [])].map((name) => [name, key])),
);

/** Hotkeys are written in any letter case. */
export const namedKey = (written: string): NamedKey | undefined => BY_NAME.get(written.toLowerCase());
