import { Extension } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { Plugin } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { WORDS_COMING } from '../../../shared/windows/wordsComing.ts';

/** By text, where the caret stands behind a blank that nobody has typed, as long as nothing changes there. */
const given = new WeakMap<EditorView, { doc: Node; at: number }>();

export function giveBlank(view: EditorView): void {
  const { doc, selection } = view.state;
  const { $from, from, empty } = selection;
  const before = $from.parent.textBetween(Math.max(0, $from.parentOffset - 1), $from.parentOffset);
  if (empty && before === ' ') given.set(view, { doc, at: from });
}

function takeBlank(view: EditorView, at: number): boolean {
  const place = given.get(view);
  given.delete(view);
  return place?.doc === view.state.doc && place.at === at;
}

/** They may also go into another field, and what is pasted here next be something else. */
let dictated = '';
addEventListener(
  WORDS_COMING,
  (event) => {
    if (event instanceof CustomEvent) dictated = String(event.detail).trim();
  },
  true,
);

/** Dictated words and a chosen person come with a blank behind them. Who types on begins with one, too. */
export const GivenBlank = Extension.create({
  name: 'givenBlank',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          paste(view, { clipboardData }) {
            const isDictated = dictated !== '' && clipboardData?.getData('text/plain').trim() === dictated;
            // Once the words stand there
            if (isDictated) queueMicrotask(() => giveBlank(view));
          },
        },
        handleTextInput: (view, from, to, text) => text === ' ' && from === to && takeBlank(view, from),
      },
    }),
  ],
});
