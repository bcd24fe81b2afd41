const LONGEST_HEADER = 10_000;

/** Where the quotes that were opened before `from` close; -1 when they never do. */
function closingQuote(text: string, from: number): number {
  let at = text.indexOf('"', from);
  while (at !== -1 && text[at + 1] === '"') at = text.indexOf('"', at + 2);
  return at;
}

/** Spreadsheets of countries with a decimal comma save other marks between the cells. */
function delimiterOf(text: string): string {
  const header =
    text
      .replace(/"[^"]*"/g, '')
      .trimStart()
      .split(/[\r\n]/, 1)[0] ?? '';
  const countOf = (mark: string) => header.split(mark).length;
  return [',', ';', '\t'].reduce((best, mark) => (countOf(mark) > countOf(best) ? mark : best));
}

/**
 * RFC 4180, but nothing is refused: where quotes never close, the rest of the text is one cell. One row is read at a
 * time, and its cells are cut out of the text: a file may have hundreds of megabytes.
 */
export function* readCsv(text: string, onOpenQuote: () => void): Generator<string[], undefined> {
  const delimiter = delimiterOf(text.slice(0, LONGEST_HEADER));
  const separator = new RegExp(`${delimiter}|\\r\\n?|\\n|$`, 'g');
  let row: string[] = [];
  for (
    let at = text.startsWith('\uFEFF') ? 1 : 0;
    at < text.length || row.length > 0;
    at = separator.lastIndex
  ) {
    let quoted = '';
    if (text[at] === '"') {
      const close = closingQuote(text, at + 1);
      const end = close === -1 ? text.length : close;
      if (close === -1) onOpenQuote();
      quoted = text.slice(at + 1, end).replaceAll('""', '"');
      at = Math.min(end + 1, text.length);
    }
    separator.lastIndex = at;
    const found = separator.exec(text);
    row.push(quoted + text.slice(at, found?.index));
    if (found?.[0] === delimiter) continue;
    yield row;
    row = [];
  }
}
