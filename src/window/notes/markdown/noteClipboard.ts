// What goes into a note by paste, drop or dictation, and what is copied out of it.
import { Extension } from '@tiptap/core';
import { DOMSerializer, Fragment, type Mark, type Node, type Schema, Slice } from '@tiptap/pm/model';
import { type EditorState, Plugin, type Selection, TextSelection, type Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { addLines } from './addLines.ts';
import { readAddress } from './bareAddresses.ts';
import { renderCopiedTable } from './copiedTable.ts';
import { writeCopiedText } from './copiedText.ts';
import { isItem, itemAt } from './listNodes.ts';
import { readPastedHtml } from './pastedHtml.ts';
import { readPastedCode, readPastedText } from './pastedText.ts';

/** Words of the editor's own, which may well be half an item. */
const isOwnCopy = (data: DataTransfer | null) =>
  data?.getData('text/html').includes('data-pm-slice') === true;

/** What is written there is marked as the words around it: in bold, too. But nothing joins a link from outside. */
function marksAt({ selection, storedMarks }: EditorState): readonly Mark[] {
  const { $from, $to, empty } = selection;
  if (storedMarks || !empty) return storedMarks ?? $from.marksAcross($to) ?? [];
  const isAmid = (mark: Mark) =>
    [$from.nodeBefore, $from.nodeAfter].every((words) => words && mark.isInSet(words.marks));
  return $from.marks().filter((mark) => mark.type.name !== 'link' || isAmid(mark));
}

function readPasted(text: string, state: EditorState, reader = readPastedText): Slice {
  const { $from } = state.selection;
  const read = reader(text, state.schema, $from.parentOffset > 0);
  const blocks = Fragment.fromJSON(state.schema, read);
  const { childCount, firstChild: line } = blocks;
  // Breaks around a list would part the one that it goes into
  const [list, ...others] = blocks.content.filter((block) => block.childCount > 0);
  if (isItem(list?.firstChild) && others.length === 0 && isItem($from.node(-1)))
    return Slice.maxOpen(Fragment.from(list));
  if (childCount !== 1 || line?.type.name !== 'paragraph') return Slice.maxOpen(blocks);
  // A paragraph alone goes on in the words at the caret, and keeps marks and links of its own
  const around = marksAt(state);
  const words = line.children.map((word) =>
    word.mark(word.marks.reduce((marks, mark) => mark.addToSet(marks), around)),
  );
  return Slice.maxOpen(Fragment.from(line.copy(Fragment.from(words))));
}

/** A single line joins the one at the caret, whatever it was. Code and tables never do. */
function standsAlone(content: Fragment): boolean {
  let lines = 0;
  content.descendants((node) => {
    if (node.isTextblock) lines += node.type.spec.code ? 2 : 1;
  });
  return lines > 1;
}

/**
 * What joins a line loses the mark of its list, heading or quote, so it stands beneath that line. Behind code and
 * tables there is a line to write on.
 */
export function besideLine(slice: Slice, { $from, $to }: Selection): Slice {
  const { content, openStart, openEnd } = slice;
  const { firstChild: first, lastChild: last } = content;
  if (!first || !last || !standsAlone(content)) return slice;
  const empty = Fragment.from(first.type.schema.node('paragraph'));
  const joins = (block: Node) => block.type.name === 'paragraph';
  const isAtEnd = $to.parentOffset === $to.parent.content.size;
  const hasTail = !joins(last) && (!isAtEnd || last.type.spec.code === true);
  const tail = hasTail ? empty : Fragment.empty;
  const end = joins(last) ? openEnd : tail.childCount;
  if (joins(first) || ($from.parentOffset === 0 && isAtEnd))
    return hasTail ? new Slice(content.append(tail), openStart, end) : slice;
  if (!isItem(first.firstChild) || !isItem($from.node(-1)))
    return new Slice(empty.append(content).append(tail), 1, end);
  const item = Fragment.from(first.child(0).type.create(null, empty));
  const list = first.copy(item.append(first.content));
  if (first !== last) return new Slice(content.replaceChild(0, list).append(tail), 3, end);
  // What stands behind the caret goes on in an item, too, be it only those beneath this one
  const items = isAtEnd ? list : list.copy(list.content.append(item));
  return new Slice(Fragment.from(items), 3, isAtEnd ? openEnd : 3);
}

/** Words that go into a line leave the list behind that they stood in. */
function transformPasted(slice: Slice, view: EditorView): Slice {
  if (!view.dragging && view.state.selection.$from.parent.content.size === 0) return slice;
  let { content, openStart, openEnd } = slice;
  while (openStart > 1 && openEnd > 1 && content.childCount === 1) {
    content = content.child(0).content;
    openStart--;
    openEnd--;
  }
  return content.childCount === 1 && content.child(0).isTextblock
    ? new Slice(content, openStart, openEnd)
    : slice;
}

export const dispatchPaste = (view: EditorView, tr: Transaction): void =>
  view.dispatch(tr.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));

const insert = (view: EditorView, slice: Slice): void =>
  dispatchPaste(view, view.state.tr.replaceSelection(besideLine(slice, view.state.selection)));

function handlePaste(view: EditorView, { clipboardData }: ClipboardEvent, slice: Slice): boolean {
  const { tr } = view.state;
  if (isOwnCopy(clipboardData) && addLines(tr, slice)) {
    dispatchPaste(view, tr);
    return true;
  }
  const isWhole = slice.openEnd === 0 || !isOwnCopy(clipboardData);
  if (!isWhole || besideLine(slice, view.state.selection) === slice) return false;
  insert(view, slice);
  return true;
}

function lineBelow(tr: Transaction, place: number): number {
  const below = TextSelection.findFrom(tr.doc.resolve(place), 1, true);
  if (below) return below.from;
  const end = tr.doc.content.size;
  tr.insert(end, tr.doc.type.schema.node('paragraph'));
  return end + 1;
}

/** Let go at the end of a line, they go below it, and else above. */
function lineStartAt(tr: Transaction, place: number): number {
  const { $from } = TextSelection.near(tr.doc.resolve(place));
  const isAbove = $from.parentOffset === 0 || $from.parentOffset < $from.parent.content.size;
  return isAbove ? $from.start() : lineBelow(tr, $from.after());
}

/**
 * Three clicks mark a line without its end. Dragged as mere words, it would be glued to another. An item takes along what
 * stands beneath it, which would be left under an empty one.
 */
function markLineEnd(tr: Transaction): Slice | null {
  const { $from, $to, empty } = tr.selection;
  const isWhole = $from.parentOffset === 0 && $to.parentOffset === $to.parent.content.size;
  if (empty || !isWhole || !$to.parent.isTextblock) return null;
  const at = itemAt($to);
  const end = lineBelow(tr, at ? at.start + at.item.nodeSize : $to.after());
  return tr.setSelection(TextSelection.create(tr.doc, $from.pos, end)).selection.content();
}

function dropLines(view: EditorView, place: number, copied: Slice, isMoved: boolean): boolean {
  const { tr } = view.state;
  const slice = (isMoved && markLineEnd(tr)) || copied;
  if (isMoved && place >= tr.selection.from && place <= tr.selection.to) return true;
  if (isMoved) tr.deleteSelection();
  const start = lineStartAt(tr, tr.mapping.map(place));
  tr.setSelection(TextSelection.create(tr.doc, start));
  if (!addLines(tr, slice)) return false;
  view.focus();
  view.dispatch(tr.setMeta('uiEvent', 'drop'));
  return true;
}

function handleDrop(view: EditorView, event: DragEvent, slice: Slice, isMoved: boolean): boolean {
  const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
  if (!place || slice.size === 0) return false;
  if (isOwnCopy(event.dataTransfer)) return dropLines(view, place.pos, slice, isMoved);
  if (isMoved) return false;
  event.preventDefault();
  view.dispatch(view.state.tr.setSelection(TextSelection.near(view.state.doc.resolve(place.pos))));
  insert(view, slice);
  view.focus();
  return true;
}

function transformPastedHTML(html: string, view: EditorView): string {
  if (html.includes('data-pm-slice')) return html;
  const read = readPastedHtml(html);
  if ('html' in read) return read.html;
  return view.serializeForClipboard(readPasted(read.text, view.state, readPastedCode)).dom.innerHTML;
}

function clipboardSerializer(schema: Schema): DOMSerializer {
  const { nodes, marks } = DOMSerializer.fromSchema(schema);
  const { sourceBlock } = nodes;
  const render = (node: Node) => renderCopiedTable(node) ?? sourceBlock?.(node) ?? ['pre', 0];
  return new DOMSerializer({ ...nodes, sourceBlock: render }, marks);
}

/**
 * An address that is pasted over marked words becomes their link, but takes the place of another. The next letter must not
 * replace them.
 */
export function writeOnBehindLink(plugin: Plugin): Plugin {
  const { handlePaste: makeLink } = plugin.props;
  if (!makeLink) return plugin;
  return new Plugin({
    ...plugin.spec,
    props: {
      handlePaste(view, event, slice) {
        const { from, to } = view.state.selection;
        const isAddress = readAddress(view.state.doc.textBetween(from, to, ' ').trim()) !== null;
        if (isAddress || !makeLink.call(plugin, view, event, slice)) return false;
        const { tr, selection, schema } = view.state;
        tr.setSelection(TextSelection.near(selection.$to, -1));
        view.dispatch(schema.marks.link ? tr.removeStoredMark(schema.marks.link) : tr);
        return true;
      },
    },
  });
}

export const NoteClipboard = Extension.create({
  name: 'noteClipboard',
  // Before the editor's own ways
  priority: 200,
  addProseMirrorPlugins() {
    return [
      new Plugin({
        props: {
          clipboardSerializer: clipboardSerializer(this.editor.schema),
          handlePaste,
          handleDrop,
          transformPastedHTML,
          transformPasted,
          clipboardTextParser: (text, _place, _plain, view) => readPasted(text, view.state),
          clipboardTextSerializer: writeCopiedText,
        },
      }),
    ];
  },
});
