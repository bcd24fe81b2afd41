// What is marked in a note, for a model that rewrites it as the user has said.
import { Extension } from '@tiptap/core';
import { Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model';
import { type EditorState, Plugin, Selection, TextSelection, type Transaction } from '@tiptap/pm/state';
import { escapePattern } from '../../../shared/escapePattern.ts';
import { buildMentionMarkdown, withoutMentionLinks } from '../../../shared/notes/mentionMarkdown.ts';
import { ASK_MARKED, type MarkedWords, REWRITE_MARKED } from '../../../shared/windows/markedWords.ts';
import { writeCopiedText } from './copiedText.ts';
import { isItem, isList } from './listNodes.ts';
import { besideLine, dispatchPaste } from './noteClipboard.ts';
import { writeBlocks } from './noteMarkdown.ts';
import { readMarkdown } from './readMarkdown.ts';

/** Without the blanks and line ends around it, which stay where they are. */
function wordsIn({ doc, selection }: EditorState): TextSelection | null {
  let [from, to] = [selection.to, selection.from];
  doc.nodesBetween(selection.from, selection.to, (node, place) => {
    if (!node.isInline || node.type.name === 'hardBreak') return;
    const start = Math.max(selection.from, place);
    const words = node.text?.slice(start - place, selection.to - place) ?? '@';
    if (!words.trim()) return;
    from = Math.min(from, start + words.length - words.trimStart().length);
    to = start + words.trimEnd().length;
  });
  return from < to ? TextSelection.create(doc, from, to) : null;
}

/** Words of one line come without its form, which stays. */
function blocksOf({ $from, $to }: Selection): Slice {
  const around = $from.node($from.sharedDepth($to.pos));
  const { content, openStart, openEnd } = $from.doc.slice($from.pos, $to.pos);
  const block = around.isTextblock ? around.type.schema.node('paragraph') : isList(around) && around;
  return block
    ? new Slice(Fragment.from(block.copy(content)), openStart + 1, openEnd + 1)
    : new Slice(content, openStart, openEnd);
}

const isSame = (
  one: Node | null,
  other: Node | null,
  depth: number,
  edge: 'firstChild' | 'lastChild',
): boolean =>
  depth === 0 ||
  (one?.type === other?.type && isSame(one?.[edge] ?? null, other?.[edge] ?? null, depth - 1, edge));

const read = (markdown: string, schema: Schema): Fragment =>
  Fragment.fromJSON(
    schema,
    readMarkdown(markdown).map(({ json }) => json),
  );

/** Whoever marks from an item on beyond the one above it leaves that its own words, and none are told of it. */
function withEmptyLeads(content: Fragment): Fragment {
  const { firstChild: first } = content;
  if (!first || first.isTextblock) return content;
  const isBare = isItem(first) && isList(first.firstChild);
  const lead = isBare ? Fragment.from(first.type.schema.node('paragraph')) : Fragment.empty;
  return content.replaceChild(0, first.copy(lead.append(withEmptyLeads(first.content))));
}

/** The way back. A model may leave the bare item out. */
function asDeep(written: Fragment, { firstChild: marked }: Fragment): Fragment {
  const [list, above] = [written.firstChild, marked?.firstChild];
  const item = list?.firstChild;
  if (!isList(marked) || !isList(above?.firstChild) || !isList(list) || !item?.firstChild) return written;
  const isBeneath = item.firstChild.childCount === 0 && item.childCount > 1;
  const beneath = isBeneath
    ? item.content.cut(item.firstChild.nodeSize)
    : Fragment.from(list.copy(Fragment.from(item)));
  const first = item.copy(asDeep(beneath, above.content));
  return written.replaceChild(0, list.copy(list.content.replaceChild(0, first)));
}

/** Where its ends can join the lines that the marked words leave behind. */
function asOpen(written: Fragment, { content, openStart, openEnd }: Slice): Slice | null {
  const read = asDeep(written, content);
  const isAlike =
    isSame(read.firstChild, content.firstChild, openStart, 'firstChild') &&
    isSame(read.lastChild, content.lastChild, openEnd, 'lastChild');
  return isAlike ? new Slice(read, openStart, openEnd) : null;
}

interface Marked {
  words: Selection;
  blocks: Slice;
  markdown: string;
}

/** Null where it is no Markdown by itself: a piece of code, half a table. */
function markedIn(state: EditorState): Marked | null {
  const words = wordsIn(state);
  if (!words || words.$from.node(words.$from.sharedDepth(words.to)).type.spec.code) return null;
  const blocks = blocksOf(words);
  const markdown = writeBlocks(withEmptyLeads(blocks.content));
  return asOpen(read(markdown, state.schema), blocks) && { words, blocks, markdown };
}

/** A model knows people by their names alone, and may drop the backslash by which "5. March" is no item of a list. */
function withKnown(answer: string, { blocks, markdown }: Marked): string {
  // Two people may have one name
  const links = new Map<string, string[]>();
  blocks.content.descendants(({ type, attrs: { label, email } }) => {
    if (type.name !== 'mention') return;
    const link = buildMentionMarkdown({ name: label, email });
    links.set(`@${label}`, [...(links.get(`@${label}`) ?? []), link]);
  });
  const names = [...links.keys()].sort((one, other) => other.length - one.length).map(escapePattern);
  const known = new RegExp(`(?:${names.join('|') || '$^'})(?![\\p{L}\\p{N}])`, 'gu');
  // Numbered from one on, it is meant as a list
  const escaped = /^1[.)] .*^2[.)] /ms.test(answer) ? null : markdown.match(/^\d+\\\S/gm);
  const dates = new Map(escaped?.map((date) => [date.replace('\\', ''), date]));
  return withoutMentionLinks(answer)
    .replace(known, (name) => {
      const [link = name, ...others] = links.get(name) ?? [];
      if (others.length > 0) links.set(name, others);
      return link;
    })
    .replace(/^\d+\S(?= )/gm, (start) => dates.get(start) ?? start);
}

const isBlank = (doc: Node, from: number, to: number): boolean =>
  !doc.textBetween(from, to, '', ({ type }) => (type.name === 'hardBreak' ? '\n' : '@')).trim();

function rewrite({ schema, tr }: EditorState, marked: Marked, answer: string): Transaction {
  const { words, blocks } = marked;
  const { $from, $to, from, to } = words;
  const written = read(withKnown(answer, marked), schema);
  const open = asOpen(written, blocks);
  const depth = $from.depth - blocks.openStart;
  const [start, end] = [$from.before(depth + 1), $to.after(depth + 1)];
  // A dictated line ends with a blank
  const isWhole = isBlank($from.doc, start, from) && isBlank($from.doc, to, end);
  if (open) tr.replace(from, to, open);
  else if (isWhole && $from.node(depth).canReplace($from.index(depth), $to.indexAfter(depth), written))
    tr.replaceWith(start, end, written);
  else tr.setSelection(words).replaceSelection(besideLine(Slice.maxOpen(written), words));
  return tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(to)), -1));
}

export const MarkedInNote = Extension.create({
  name: 'markedInNote',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          [ASK_MARKED]({ state }, { detail }: CustomEvent<{ marked: MarkedWords | null }>) {
            const marked = markedIn(state);
            if (!marked) return;
            const { blocks, markdown } = marked;
            detail.marked = { text: writeCopiedText(blocks), markdown: withoutMentionLinks(markdown) };
          },
          [REWRITE_MARKED](view, event: CustomEvent<{ marked: string; markdown: string }>) {
            const marked = markedIn(view.state);
            if (!marked || withoutMentionLinks(marked.markdown) !== event.detail.marked) return;
            dispatchPaste(view, rewrite(view.state, marked, event.detail.markdown));
            event.preventDefault();
          },
        },
      },
    }),
  ],
});
