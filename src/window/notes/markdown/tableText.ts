// Tables stand in a note as their Markdown.

/** Beyond this a table is wider than the page, and blanks would only push it apart. */
const WIDEST_COLUMN = 40;
const NARROWEST_COLUMN = 3;
const RULE = /^\|?(?:\s*:?-+:?\s*\|)+(?:\s*:?-+:?\s*)?$/;

const cellsOf = (line: string): string[] =>
  line
    .replace(/^\s*\||(?<!\\)\|\s*$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim());

/** The cells as they are written, and the line beneath the head. Null for any other source. */
export function readTable(source: string): { rows: string[][]; rule: string[] } | null {
  const [head = '', rule = '', ...body] = source.trim().split('\n');
  if (!head.includes('|') || !RULE.test(rule.trim())) return null;
  return { rows: [head, ...body].map(cellsOf), rule: cellsOf(rule) };
}

/** With its columns beneath each other. A column's rule keeps the colons that say how it is aligned. */
export function writeTable(rows: readonly string[][], rule: readonly string[] = []): string {
  const columns = Math.max(...rows.map(({ length }) => length));
  const widths = Array.from({ length: columns }, (_, column) => {
    const widest = Math.max(NARROWEST_COLUMN, ...rows.map((cells) => cells[column]?.length ?? 0));
    return widest > WIDEST_COLUMN ? NARROWEST_COLUMN : widest;
  });
  const writeLine = (cellOf: (column: number, width: number) => string) =>
    `| ${widths.map((width, column) => cellOf(column, width).padEnd(width)).join(' | ')} |`;
  const ruleOf = (column: number, width: number) => {
    const [start, end] = [rule[column]?.startsWith(':') ? ':' : '', rule[column]?.endsWith(':') ? ':' : ''];
    return start + '-'.repeat(width - start.length - end.length) + end;
  };
  const [head, ...body] = rows.map((cells) => writeLine((column) => cells[column] ?? ''));
  return [head, writeLine(ruleOf), ...body].join('\n');
}
