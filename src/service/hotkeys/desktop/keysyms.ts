/** Display servers have names of their own for these keys. In lower case, as hotkeys are written in any. */
const KEYS: ReadonlyMap<string, string> = new Map([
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
  ['plus', 'plus'],
]);

/** And for signs and the letters of single languages, from one character on. */
const CHARACTERS: ReadonlyArray<readonly [first: string, names: string]> = [
  [
    '!',
    'exclam quotedbl numbersign dollar percent ampersand apostrophe parenleft parenright asterisk plus comma minus period slash',
  ],
  [':', 'colon semicolon less equal greater question at'],
  ['[', 'bracketleft backslash bracketright asciicircum underscore grave'],
  ['{', 'braceleft bar braceright asciitilde'],
  [
    '¡',
    'exclamdown cent sterling currency yen brokenbar section diaeresis copyright ordfeminine guillemotleft notsign hyphen registered macron degree plusminus twosuperior threesuperior acute mu paragraph periodcentered cedilla onesuperior masculine guillemotright onequarter onehalf threequarters questiondown',
  ],
  [
    'ß',
    'ssharp agrave aacute acircumflex atilde adiaeresis aring ae ccedilla egrave eacute ecircumflex ediaeresis igrave iacute icircumflex idiaeresis eth ntilde ograve oacute ocircumflex otilde odiaeresis division oslash ugrave uacute ucircumflex udiaeresis yacute thorn ydiaeresis',
  ],
];
const KEYSYMS: ReadonlyMap<string, string> = new Map([
  ...KEYS,
  ...CHARACTERS.flatMap(([first, names]) =>
    names.split(' ').map((name, index) => [String.fromCharCode(first.charCodeAt(0) + index), name] as const),
  ),
]);

/** Null for a key that has no name of its own there. */
export function keysymOf(key: string): string | null {
  const name = key.toLowerCase();
  return KEYSYMS.get(name) ?? (/^[a-z\d]$/.test(name) ? name : null);
}
