import type { EditorView } from '@tiptap/pm/view';

/** As if by hand, so that "# " still makes a heading. */
function typeText(view: EditorView, text: string): void {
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

export function writeTyped(view: EditorView, typed: ReadonlyArray<string | DataTransfer>): void {
  for (const piece of typed) {
    if (typeof piece === 'string') typeText(view, piece);
    else view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData: piece, cancelable: true }));
  }
}
