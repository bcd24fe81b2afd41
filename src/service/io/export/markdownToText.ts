import type { Nodes } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';
import { isTooKnotted } from '../../../shared/notes/isTooKnotted.ts';

/** Their marks go, and what stands between the marks stays. */
const MARKED = new Set<Nodes['type']>(['heading', 'emphasis', 'strong', 'delete', 'link']);
const ESCAPED = /\\([!-/:-@[-`{-~])/g;

/** Where a node stands in the source. The parser adds some nodes, such as bare addresses, without a place. */
function placeOf({ position }: Nodes): [start: number, end: number] | null {
  const [start, end] = [position?.start.offset, position?.end.offset];
  return start === undefined || end === undefined ? null : [start, end];
}

/** Only a parser can tell a mark from the same character in "C#", "2 * 3" or "ana_silva". Lists and tables stay as written. */
export function markdownToText(markdown: string): string {
  const asWritten = (start: number, end: number) => markdown.slice(start, end).replace(ESCAPED, '$1');

  function plain(node: Nodes, [start, end]: [number, number]): string {
    if (node.type === 'image') return node.alt ?? '';
    if (node.type === 'code' || node.type === 'inlineCode') return node.value;
    if (!('children' in node)) return asWritten(start, end);
    const isMarked = MARKED.has(node.type);
    let [text, reached] = ['', start];
    for (const child of node.children) {
      const place = placeOf(child);
      if (!place) continue;
      const opens = isMarked && reached === start;
      text += (opens ? '' : asWritten(reached, place[0])) + plain(child, place);
      reached = place[1];
    }
    if (!isMarked || reached === start) text += asWritten(reached, end);
    return node.type === 'blockquote' ? text.replace(/^ *> ?/gm, '') : text;
  }

  if (isTooKnotted(markdown)) return markdown.trim();
  const tree = fromMarkdown(markdown, { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] });
  return plain(tree, [0, markdown.length]).trim();
}
