import { type RefObject, useEffect, useRef, useState } from 'react';
import { findText } from '../../shared/search/findText.ts';
import { pageOf, seenEndOf } from './seenEnd.ts';

const INLINE = 'a, b, bdi, code, del, em, i, mark, s, span, strong, u';
/** The label of a task's box says its words once more. */
const UNSEEN = 'label';
/** A match stands there, seen from the top of what shows. */
const RESTING_PLACE = 1 / 3;

/** The texts of an element, each with the nodes that it is made of. */
function blocksOf(root: Node): Text[][] {
  const blocks = new Map<Element | null, Text[]>();
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    let block = node.parentElement;
    if (block?.closest(UNSEEN)) continue;
    while (block?.matches(INLINE)) block = block.parentElement;
    const nodes = blocks.get(block);
    if (nodes) nodes.push(node as Text);
    else blocks.set(block, [node as Text]);
  }
  return [...blocks.values()];
}

/** Where this letter stands. */
function placeOf(nodes: readonly Text[], letter: number): [node: Text, offset: number] | null {
  let left = letter;
  for (const node of nodes) {
    if (left <= node.length) return [node, left];
    left -= node.length;
  }
  return null;
}

function rangesOf(root: Element, query: string): Range[] {
  const blocks = blocksOf(root);
  const texts = blocks.map((nodes) => nodes.map(({ data }) => data).join(''));
  return findText(texts, query).flatMap(({ text, index, length }) => {
    const nodes = blocks[text] ?? [];
    const [start, end] = [placeOf(nodes, index), placeOf(nodes, index + length)];
    if (!start || !end) return [];
    const range = new Range();
    range.setEnd(...end);
    range.setStart(...start);
    return range;
  });
}

function bringIntoSight(range: Range, scroller: Element): void {
  const { top } = scroller.getBoundingClientRect();
  const restingPlace = top + (seenEndOf(scroller) - top) * RESTING_PLACE;
  scroller.scrollTop += range.getBoundingClientRect().top - restingPlace;
  // The last lines of a note may not come as high
  pageOf(scroller).scrollTop += Math.max(0, range.getBoundingClientRect().bottom - seenEndOf(scroller));
  const table = range.startContainer.parentElement?.closest('pre');
  if (!table) return;
  const { left } = table.getBoundingClientRect();
  table.scrollLeft += range.getBoundingClientRect().left - left - table.clientWidth * RESTING_PLACE;
}

/** The match that the user is looking at. */
export function shownMatch(): Range | null {
  const [range] = CSS.highlights.get('found-current') ?? [];
  return range instanceof Range ? range : null;
}

const WORDS = new Intl.Segmenter('und', { granularity: 'word' });

/** Where one writes on at a match: who seeks "chair" doesn't go on in the middle of "chairs". */
export function placeBehind({ endContainer, endOffset }: Range): [node: Node, offset: number] {
  const word = WORDS.segment(endContainer.textContent ?? '').containing(endOffset - 1);
  return [endContainer, word?.isWordLike ? word.index + word.segment.length : endOffset];
}

interface MarkedText {
  /** Empty marks nothing. */
  query: string;
  index: number;
}

/** Also before it is marked. */
export function findMatch(root: Element, { query, index }: MarkedText): Range | undefined {
  const ranges = query.trim() ? rangesOf(root, query) : [];
  return ranges[Math.min(index, ranges.length - 1)];
}

const NOTHING = { words: '', ranges: [] };

/** Marks the words in whatever text the pane shows, and scrolls to one of them. Answers how many there are. */
export function useMarkedText(pane: RefObject<HTMLElement | null>, { query, index }: MarkedText): number {
  const [{ words, ranges }, setFound] = useState<{ words: string; ranges: Range[] }>(NOTHING);
  const shown = useRef('');
  useEffect(() => {
    const root = pane.current;
    if (!root || !query.trim()) return;
    const mark = () =>
      setFound({
        words: query,
        ranges: rangesOf(root.querySelector('.rich-text-editor-content') ?? root, query),
      });
    const watcher = new MutationObserver(mark);
    watcher.observe(root, { childList: true, characterData: true, subtree: true });
    mark();
    return () => {
      watcher.disconnect();
      shown.current = '';
      setFound(NOTHING);
    };
  }, [pane, query]);

  // Those of the letter before would take the page to where these words are not
  const current = words === query ? ranges[Math.min(index, ranges.length - 1)] : undefined;
  useEffect(() => {
    if (!current) return;
    CSS.highlights.set('found', new Highlight(...ranges));
    CSS.highlights.set('found-current', new Highlight(current));
    const wish = `${query} ${index}`;
    const scroller = pane.current?.querySelector('.note-pane');
    // Who types on while words are marked stays where he is
    if (scroller && shown.current !== wish) bringIntoSight(current, scroller);
    shown.current = wish;
    return () => {
      CSS.highlights.delete('found');
      CSS.highlights.delete('found-current');
    };
  }, [pane, ranges, current, query, index]);
  return ranges.length;
}
