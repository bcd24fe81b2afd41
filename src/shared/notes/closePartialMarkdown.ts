const FENCE = /^ {0,3}(`{3,}|~{3,})/;
const MARKER_ONLY = /^\s*(?:\+|\d{1,9}[.)]|#{1,6}|>|[-=_*]+|\|[ |:-]*)\s*$/;
const OPEN_LINK_TARGET = /\]\([^)\s]*$/;
const WHITESPACE = /\s/;
/** What may stand before an underscore that opens an emphasis. */
const OPENS_AFTER = /[\s([{"'“‘]/;

/** The marker of the fence that is still open after these lines. */
function openFence(lines: readonly string[]): string | null {
  let open: string | null = null;
  for (const line of lines) {
    const marker = FENCE.exec(line)?.[1];
    if (!marker) continue;
    if (open === null) open = marker;
    else if (marker.startsWith(open)) open = null;
  }
  return open;
}

function inlineClosers(line: string): string {
  const open: string[] = [];
  const closers = () => open.toReversed().join('');
  const marks = /\\.?|`+|\*+|_+/g;
  for (let found = marks.exec(line); found; found = marks.exec(line)) {
    const [run] = found;
    if (run.startsWith('\\')) continue;
    if (run.startsWith('`')) {
      const end = line.indexOf(run, marks.lastIndex);
      if (end === -1) return run + closers();
      marks.lastIndex = end + run.length;
      continue;
    }
    const token = run.slice(0, 2);
    const before = line[found.index - 1] ?? ' ';
    const after = line[marks.lastIndex] ?? ' ';
    if (open.at(-1) === token && !WHITESPACE.test(before)) open.pop();
    else if (!WHITESPACE.test(after) && (run.startsWith('*') || OPENS_AFTER.test(before))) open.push(token);
  }
  return closers();
}

/** Makes Markdown that a model is still writing look right at this moment. Only for showing, never for saving. */
export function closePartialMarkdown(text: string): string {
  const lines = text.split('\n');
  const fence = openFence(lines);
  if (fence) return `${text}\n${fence}`;
  const last = lines.pop() ?? '';
  if (!last.trim()) return text;
  const cut = last.replace(/[*_\s]+$/, '');
  if (MARKER_ONLY.test(last) || MARKER_ONLY.test(cut)) return lines.join('\n');
  const line = OPEN_LINK_TARGET.test(cut) ? `${cut})` : cut;
  return [...lines, line + inlineClosers(line)].join('\n');
}
