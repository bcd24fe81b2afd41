/** A line of a note. The number of an entry, and how far a line is set in, change with the lines above it. */
export interface TextLine {
  /** What stands between the words above and this line. */
  gap: string;
  /** It begins with these. */
  blanks: string;
  /** How many entries of lists it is part of, and how far it is set in from the words of the innermost. */
  depth: number;
  inset: number;
  /** Of an entry. Its number is less by the entries above, and so the same in all of a list that counts. */
  mark: string;
  /** Of a task. */
  box: string;
  words: string;
}

/** One of a list that may go on. */
interface Entry {
  depth: number;
  mark: string;
  /** How many of its list stand above it. */
  index: number;
  /** Where its words begin. */
  home: number;
}

const PARTS = /^(\s*)(?:((?:[-*+]|\d{1,9}[.)])\s+)(\[[ xX]\]\s+)?)?(.*)$/s;
/** "01." stays as it is. */
const NUMBER = /^(?!0\d)-?\d+/;

const widthOf = (blanks: string): number => blanks.replaceAll('\t', '    ').length;
const signOf = (mark: string) => mark.trimEnd().at(-1);

/** Answers the one that the next line follows. */
function closeEntries(open: Entry[], isOver: (entry: Entry) => boolean): Entry | undefined {
  const first = open.findIndex(isOver);
  return first < 0 ? undefined : open.splice(first)[0];
}

/** With an empty paragraph between them, the editor has two lists. */
const indexBelow = (last: Entry | undefined, gap: string, mark: string): number =>
  last && signOf(last.mark) === signOf(mark) && gap.split('\n').length < 5 ? last.index + 1 : 0;

export function readLines(text: string): TextLine[] {
  const open: Entry[] = [];
  const lines: TextLine[] = [];
  let gap = '';
  for (const source of text.split('\n')) {
    if (!source.trim()) {
      gap += `${source}\n`;
      continue;
    }
    // Without words, an entry may end right behind its mark
    const [, blanks = '', mark = '', box = '', rest = ''] = PARTS.exec(`${source} `) ?? [];
    const column = widthOf(blanks);
    const last = closeEntries(open, ({ home }) => column < home);
    const [depth, inset, words] = [open.length, column - (open.at(-1)?.home ?? 0), rest.slice(0, -1)];
    const index = indexBelow(last, gap, mark);
    // Right below other words, "7. May" is no entry
    if (mark && (index > 0 || gap !== '\n' || !/^(?!1\D)\d/.test(mark))) {
      open.push({ depth, mark, index, home: column + mark.length });
      const own = mark.replace(NUMBER, (number) => String(Number(number) - index));
      lines.push({ gap, blanks, depth, inset, mark: own, box, words });
    } else lines.push({ gap, blanks, depth, inset, mark: '', box: '', words: mark + box + words });
    gap = '\n';
  }
  return lines;
}

/** Each line as it was read, but for what has changed above it. */
export function writeLines(lines: readonly TextLine[]): string {
  const open: Entry[] = [];
  const write = ({ gap, blanks, depth, inset, mark, box, words }: TextLine): string => {
    const last = closeEntries(open, (entry) => entry.depth >= depth);
    const index = indexBelow(last, gap, mark);
    const own = mark.replace(NUMBER, (number) => String(Math.max(0, Number(number) + index)));
    const column = Math.max(0, (open.at(-1)?.home ?? 0) + inset);
    if (mark) open.push({ depth, mark, index, home: column + own.length });
    const text = (column === widthOf(blanks) ? blanks : ' '.repeat(column)) + own + box + words;
    return gap + (words ? text : text.trimEnd());
  };
  return lines.map(write).join('');
}
