import type { EditorView } from '@tiptap/pm/view';

/** Writes as if by hand, so that "# " still makes a heading. */
export function typeText(view: EditorView, text: string): void {
  for (const letter of text) {
    if (letter === '\n') {
      const enter = new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13 });
      view.someProp('handleKeyDown', (press) => press(view, enter));
      continue;
    }
    const { from, to } = view.state.selection;
    const insert = () => view.state.tr.insertText(letter, from, to);
    const isTaken = view.someProp('handleTextInput', (take) => take(view, from, to, letter, insert));
    if (!isTaken) view.dispatch(insert().scrollIntoView());
  }
}
