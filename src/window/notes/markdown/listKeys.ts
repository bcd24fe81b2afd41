// What Enter, Backspace and Delete make of the lines of lists and quotes, and of those beside tables and code.
import { joinTextblockBackward } from '@tiptap/pm/commands';
import { Fragment, type Node } from '@tiptap/pm/model';
import { TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { isItem, isList, itemAt } from './listNodes.ts';

/** Of an empty line alone. */
const isEmptyItem = ({ content }: Node): boolean => content.size === 2;

/** A line that is taken out of a numbered list: those below it would be counted from 1 anew. */
export function partNumbers({ state, dispatch }: EditorView): boolean {
  const { $from, empty } = state.selection;
  const at = empty && !isItem($from.node(-3)) ? itemAt($from) : null;
  if (at?.list.type.name !== 'orderedList' || at.index === 0 || at.index === at.list.childCount - 1)
    return false;
  const { list, item, index } = at;
  const above = list.copy(Fragment.from(list.children.slice(0, index)));
  const attrs = { ...list.attrs, start: list.attrs.start + index };
  const below = list.type.create(attrs, list.children.slice(index + 1));
  const start = $from.before(-2);
  const tr = state.tr.replaceWith(start, start + list.nodeSize, [above, ...item.children, below]);
  const caret = start + above.nodeSize + 1 + $from.parentOffset;
  dispatch(tr.setSelection(TextSelection.create(tr.doc, caret)).scrollIntoView());
  return true;
}

/** The line beneath the last list is there already: a second one would stand between it and what is written next. */
export function leaveList(view: EditorView): boolean {
  const { state, dispatch } = view;
  const { $from, empty } = state.selection;
  const at = empty && $from.depth === 3 && $from.parent.content.size === 0 ? itemAt($from) : null;
  if (!at || at.item.childCount > 1) return false;
  if (at.index < at.list.childCount - 1) return partNumbers(view);
  const below = state.doc.maybeChild($from.index(0) + 1);
  if (below?.type.name !== 'paragraph' || below.childCount > 0) return false;
  const depth = at.list.childCount > 1 ? 2 : 1;
  const tr = state.tr.delete($from.before(depth), $from.after(depth));
  const end = tr.mapping.map($from.after(1));
  dispatch(tr.setSelection(TextSelection.create(tr.doc, end + 1)).scrollIntoView());
  return true;
}

/** An empty item makes way for the next one, which would otherwise take its tick. */
export function dropEmptyItem({ state, dispatch }: EditorView): boolean {
  const at = state.selection.empty ? itemAt(state.selection.$from) : null;
  if (!at || !isEmptyItem(at.item) || at.index === at.list.childCount - 1) return false;
  dispatch(state.tr.delete(at.start, at.start + at.item.nodeSize).scrollIntoView());
  return true;
}

/** Joined to a line of text, a table or a piece of code would be none any more. */
export function keepsApart({ state: { doc, selection } }: EditorView, direction: -1 | 1): boolean {
  const { $from, empty } = selection;
  const line = $from.parent;
  const isAtEdge = $from.parentOffset === (direction < 0 ? 0 : line.content.size);
  const edge = isAtEdge && line.isTextblock && (direction < 0 ? $from.before() : $from.after());
  // Before the first line of a list or quote, Backspace takes its mark
  const isLed = direction < 0 && $from.depth > 1 && $from.index(-1) === 0;
  if (!empty || !edge || isLed) return false;
  const $edge = doc.resolve(edge);
  const beside = direction < 0 ? $edge.nodeBefore : $edge.nodeAfter;
  const other = beside?.isLeaf ? null : TextSelection.findFrom($edge, direction, true)?.$from.parent;
  return Boolean(other?.childCount && line.childCount && (line.type.spec.code || other.type.spec.code));
}

/** A line that parts a list or a quote, or would. */
function joinBlocks({ state, dispatch }: EditorView): boolean {
  const { $from } = state.selection;
  const [around, index] = [$from.node(-1), $from.index(-1)];
  const [above, below] = [around.maybeChild(index - 1), around.maybeChild(index + 1)];
  const partsList = isList(above) && above.type === below?.type;
  const isAmid = around.type.name === 'blockquote' ? above && below : isItem(around) && isList(above);
  if (!partsList && !isAmid) return false;
  return joinTextblockBackward(state, (tr) => {
    if (partsList) tr.join(tr.mapping.map($from.after()));
    dispatch(tr.scrollIntoView());
  });
}

/** In a list or quote that goes on. Taken out of a list, a line would have those below it counted from 1 anew. */
export function joinLines(view: EditorView): boolean {
  const { state, dispatch } = view;
  const { $from, empty } = state.selection;
  if (!empty || !$from.parent.isTextblock || $from.parentOffset > 0) return false;
  const at = itemAt($from);
  if (!at) return joinBlocks(view);
  const { list, item, index, start } = at;
  const above = list.maybeChild(index - 1);
  if (!above) return false;
  const { tr } = state;
  const isNested = isItem($from.node(-3));
  const isLast = index === list.childCount - 1 && item.childCount === 1;
  // Each keeps its own tick
  if (isEmptyItem(above) && !isEmptyItem(item)) tr.delete(start - above.nodeSize, start);
  else if (isLast && (isEmptyItem(item) || !isNested)) return false;
  else tr.join(start);
  dispatch(tr.scrollIntoView());
  return true;
}
