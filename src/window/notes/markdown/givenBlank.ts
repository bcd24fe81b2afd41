import { Extension } from '@tiptap/core';
import type { Node, ResolvedPos } from '@tiptap/pm/model';
import { Plugin } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { WORDS_COMING } from '../../../shared/windows/wordsComing.ts';

/** By text, where the caret stands behind a blank that nobody has typed, as long as nothing changes there. */
const given = new WeakMap<EditorView, { doc: Node; at: number }>();

const letterBefore = ({ parent, parentOffset }: ResolvedPos): string =>
  parent.textBetween(Math.max(0, parentOffset - 1), parentOffset);

export function giveBlank(view: EditorView): void {
  const { doc, selection } = view.state;
  const { $from, from, empty } = selection;
  if (empty && letterBefore($from) === ' ') given.set(view, { doc, at: from });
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
const isDictated = (text: string): boolean => dictated !== '' && text.trim() === dictated;

/** Dictated words and a chosen person come with a blank behind them. Who types on begins with one, too. */
export const GivenBlank = Extension.create({
  name: 'givenBlank',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          paste(view, { clipboardData }) {
            // Once the words stand there
            if (isDictated(clipboardData?.getData('text/plain') ?? '')) queueMicrotask(() => giveBlank(view));
          },
        },
        // The one before them was for the word that stood there when they set out. Since then he may have typed on
        transformPastedText(text, _isPlain, view) {
          const { $from } = view.state.selection;
          const needsNone = $from.parentOffset === 0 || letterBefore($from) === ' ';
          return needsNone && isDictated(text) ? text.replace(/^ /, '') : text;
        },
        handleTextInput: (view, from, to, text) => text === ' ' && from === to && takeBlank(view, from),
      },
    }),
  ],
});
