/** A slot's hotkeys, in the order the user added them. Stored and sent as one text, separated by commas. */
export function parseHotkeyList(value: string | readonly string[] | null | undefined): string[] {
  const texts = typeof value === 'string' ? [value] : (value ?? []);
  return [...new Set(texts.flatMap(splitHotkeys))];
}

export function serializeHotkeyList(hotkeys: readonly string[]): string {
  return parseHotkeyList(hotkeys).join(',');
}

function splitHotkeys(text: string): string[] {
  const pieces = text.split(',').map((piece) => piece.trim());
  return pieces
    .map((piece, index) => {
      // The comma is a key of its own: `Control+,` falls into `Control+` and nothing
      const lostItsComma = piece.endsWith('+') && pieces[index + 1] === '';
      return lostItsComma ? `${piece},` : piece;
    })
    .filter((piece) => piece !== '');
}
