// An address out of a pasted mail stays in the text as it was written, and can be opened all the same.
import { Extension } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { Plugin } from '@tiptap/pm/state';
import { Decoration, DecorationSet } from '@tiptap/pm/view';

/** Chinese and Japanese put their own marks behind it, and no blank. */
const OUTSIDE = String.raw`\s<>"“”«»\x60\u3000-\u303f\uff00-\uffef`;
/** Neither the sentence's end nor a bracket around it is part of it, but one that it opened itself is: "/Oak_(tree)". */
const ADDRESS = new RegExp(
  String.raw`\b(?:https?:\/\/|www\.)[^${OUTSIDE}]*[^${OUTSIDE}.,;:!?،؛؟…'’)\]}*_](?:(?<=\/\S*\([^\s()]*)\))?`,
  'giu',
);
const MAILBOX = /^[^\s@/:]+@[\w.-]+\.[a-z]{2,}/i;

const targetOf = (written: string): string => (/^www\./i.test(written) ? `https://${written}` : written);

/** Where words lead that are an address, with no others behind it. */
export function readAddress(words: string): string | null {
  const [mailbox] = MAILBOX.exec(words) ?? [];
  const [written = ''] = mailbox ? [mailbox] : (words.match(ADDRESS) ?? []);
  if (!written || !words.startsWith(written) || /[\p{L}\p{N}]/u.test(words.slice(written.length)))
    return null;
  return mailbox ? `mailto:${mailbox}` : targetOf(written);
}

const OTHERWISE_USED = ['link', 'code', 'source'];

interface Address {
  from: number;
  to: number;
  href: string;
}

/** A keystroke makes one block anew, and the others are known. */
const known = new WeakMap<Node, Address[]>();

function addressesIn(block: Node): Address[] {
  const before = known.get(block);
  if (before) return before;
  const found: Address[] = [];
  block.forEach(({ text, marks }, offset) => {
    if (!text || marks.some(({ type }) => OTHERWISE_USED.includes(type.name))) return;
    for (const { 0: written, index } of text.matchAll(ADDRESS)) {
      found.push({ from: offset + index, to: offset + index + written.length, href: targetOf(written) });
    }
  });
  known.set(block, found);
  return found;
}

function markAddresses(doc: Node): DecorationSet {
  const marked: Decoration[] = [];
  doc.descendants((block, place) => {
    if (!block.isTextblock) return !block.isInline;
    if (!block.type.spec.code)
      for (const { from, to, href } of addressesIn(block))
        marked.push(
          Decoration.inline(place + 1 + from, place + 1 + to, { class: 'bare-address', 'data-href': href }),
        );
    return false;
  });
  return DecorationSet.create(doc, marked);
}

export const BareAddresses = Extension.create({
  name: 'bareAddresses',
  addProseMirrorPlugins: () => [
    new Plugin<DecorationSet>({
      state: {
        init: (_config, { doc }) => markAddresses(doc),
        apply: (change, marked) => (change.docChanged ? markAddresses(change.doc) : marked),
      },
      props: {
        decorations(state) {
          return this.getState(state);
        },
        handleClick(_view, _place, { button, target }) {
          const address = target instanceof Element && target.closest<HTMLElement>('.bare-address');
          if (!address || button !== 0) return false;
          window.open(address.dataset.href, '_blank', 'noopener');
          return true;
        },
      },
    }),
  ],
});
