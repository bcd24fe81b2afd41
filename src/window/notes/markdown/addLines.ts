// Whole lines that are moved within notes: by Home, Shift+Down, Ctrl+X and Ctrl+V, or by the pointer.
import { Fragment, type Node, type ResolvedPos, type Slice } from '@tiptap/pm/model';
import type { Transaction } from '@tiptap/pm/state';
import { isList, itemAt } from './listNodes.ts';

/** Without the line at whose beginning the marked ones end. Null where they end in the midst of one. */
export function dropLineEnd(content: Fragment, depth: number): Fragment | null {
  const last = content.lastChild;
  if (!last || depth === 0) return null;
  const rest = content.cut(0, content.size - last.nodeSize);
  if (last.isTextblock) return last.childCount === 0 ? rest : null;
  const inner = dropLineEnd(last.content, depth - 1);
  return inner && (inner.size > 0 ? rest.addToEnd(last.copy(inner)) : rest);
}

/** Of an item whose own words are not among them, what stands beneath it takes its place. */
function raiseFirst([first, ...others]: readonly Node[]): Node[] {
  if (!first) return [];
  const item = isList(first) ? first.firstChild : null;
  if (first.isTextblock || item?.firstChild?.type.name === 'paragraph') return [first, ...others];
  if (!item) return [first.copy(Fragment.from(raiseFirst(first.children))), ...others];
  const items = first.children.slice(1);
  const rest = items.length > 0 ? [first.copy(Fragment.from(items))] : [];
  return [...raiseFirst(item.children), ...rest, ...others];
}

/** Where other blocks can stand above an item. Its list ends there, and goes on with its number. */
function partList(tr: Transaction, $from: ResolvedPos): number {
  const [list, index] = [$from.node(-2), $from.index(-2)];
  if (index === 0) return $from.before(-2);
  const attrs = { ...list.attrs, start: list.attrs.start + index };
  tr.split($from.before(-1), 1, [{ type: list.type, attrs }]);
  return $from.before(-1) + 1;
}

/** A heading or item that was just begun is meant for the words of a plain line. */
function fillLine(tr: Transaction, $from: ResolvedPos, [line, ...others]: readonly Node[]): boolean {
  const isBegun = $from.parent.childCount === 0 && ($from.parent.type.name === 'heading' || itemAt($from));
  if (!isBegun || line?.type.name !== 'paragraph' || others.length > 0) return false;
  tr.insert($from.pos, line.content);
  return true;
}

/**
 * They go above the line at whose beginning the caret is. Joined to it, they would take its form, and it theirs: that of a
 * heading, or the tick of a task.
 */
export function addLines(tr: Transaction, slice: Slice): boolean {
  const { $from, empty } = tr.selection;
  const lines = raiseFirst(dropLineEnd(slice.content, slice.openEnd)?.content ?? []);
  if (!empty || !$from.parent.isTextblock || $from.parentOffset > 0 || lines.length === 0) return false;
  if (fillLine(tr, $from, lines)) return true;
  const start = itemAt($from) ? partList(tr, $from) : $from.before();
  tr.insert(start, lines);
  const edges = [start];
  for (const { nodeSize } of lines) edges.unshift((edges[0] ?? start) + nodeSize);
  for (const edge of edges) {
    const { nodeBefore, nodeAfter } = tr.doc.resolve(edge);
    if (isList(nodeBefore) && nodeBefore.type === nodeAfter?.type) tr.join(edge);
  }
  return true;
}
