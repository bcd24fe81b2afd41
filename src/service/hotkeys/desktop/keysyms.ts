/** Display servers have names of their own for these keys. In lower case, as hotkeys are written in any. */
const KEYSYMS: ReadonlyMap<string, string> = new Map([
  ['pageup', 'Page_Up'],
  ['pagedown', 'Page_Down'],
  ['scrolllock', 'Scroll_Lock'],
  ['printscreen', 'Print'],
  ['enter', 'Return'],
  ['esc', 'Escape'],
  ['arrowup', 'Up'],
  ['arrowdown', 'Down'],
  ['arrowleft', 'Left'],
  ['arrowright', 'Right'],
  ['backquote', 'grave'],
  ['`', 'grave'],
  [',', 'comma'],
  ['.', 'period'],
  ['/', 'slash'],
  ['-', 'minus'],
  ['=', 'equal'],
  [';', 'semicolon'],
  ["'", 'apostrophe'],
  ['[', 'bracketleft'],
  [']', 'bracketright'],
  ['\\', 'backslash'],
  ['plus', 'plus'],
]);

/** Also signs and letters like `#` and `ü`, which stand on the keyboards of one language. Null for any other key. */
export function keysymOf(key: string): string | null {
  const name = key.toLowerCase();
  const named = KEYSYMS.get(name);
  if (named) return named;
  if (/^[a-z\d]$/.test(name)) return name;
  // Further letters have numbers that differ from one layout to the next
  return /^[!-~\u00a1-\u00ff]$/.test(name)
    ? `U${name.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}`
    : null;
}
