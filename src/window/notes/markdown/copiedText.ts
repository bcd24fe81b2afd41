// The plain half of a copy: what stands on the screen, without Markdown's marks and backslashes.
import { type Fragment, type Node, Slice } from '@tiptap/pm/model';
import { dropLineEnd } from './addLines.ts';
import { isList } from './listNodes.ts';

const setIn = (text: string, first: string, next = ' '.repeat(first.length)): string =>
  first + text.replace(/\n(?=.)/g, `\n${next}`);

function leafOf({ type, attrs }: Node): string {
  if (type.name === 'mention') return `@${attrs.label}`;
  return type.name === 'hardBreak' ? '\n' : '';
}

const lineOf = (line: Node): string => line.textBetween(0, line.content.size, '', leafOf);

function listOf({ type, attrs, children }: Node): string {
  return children
    .map((item, index) => {
      // Its own words are not among them
      if (isList(item.firstChild)) return blocksOf(item.content, '\n');
      const box = type.name === 'taskList' ? `[${item.attrs.checked ? 'x' : ' '}] ` : '';
      const marker = type.name === 'orderedList' ? `${attrs.start + index}.` : '-';
      return setIn(blocksOf(item.content, '\n'), `${marker} ${box}`, ' '.repeat(marker.length + 1));
    })
    .join('\n');
}

function blockOf(block: Node): string {
  if (block.isTextblock) return lineOf(block);
  if (block.type.name.endsWith('List')) return listOf(block);
  if (block.type.name === 'blockquote') return setIn(blocksOf(block.content), '> ', '> ');
  return block.type.name === 'horizontalRule' ? '---' : blocksOf(block.content, '\n');
}

const blocksOf = ({ content }: Fragment, gap = '\n\n'): string => content.map(blockOf).join(gap);

/** Words out of one line come without the list that they stand in. */
export function writeCopiedText({ content, openStart, openEnd }: Slice): string {
  const lines = dropLineEnd(content, openEnd);
  // Of the item at whose beginning they end, the bare mark would be left
  if (lines?.size) return `${writeCopiedText(new Slice(lines, openStart, 0))}\n`;
  let inner = content;
  while (openStart > 0 && inner.childCount === 1 && !inner.child(0).isTextblock && !inner.child(0).isLeaf)
    inner = inner.child(0).content;
  const only = inner.childCount === 1 ? inner.child(0) : null;
  if (only?.isInline) return only.text ?? leafOf(only);
  return only?.isTextblock ? lineOf(only) : blocksOf(content);
}
