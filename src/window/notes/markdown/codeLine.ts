import { Extension } from '@tiptap/core';
import { Plugin, TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';

/** Three clicks mark a line, as they do in a program for code. */
function markCodeLine(view: EditorView, place: number): boolean {
  const { state } = view;
  const { parent, parentOffset } = state.doc.resolve(place);
  if (!parent.type.spec.code) return false;
  const start = place - parentOffset;
  const lines = parent.textContent;
  const from = lines.slice(0, parentOffset).lastIndexOf('\n') + 1;
  const end = lines.indexOf('\n', parentOffset);
  const line = TextSelection.create(state.doc, start + from, start + (end < 0 ? lines.length : end));
  view.dispatch(state.tr.setSelection(line));
  return true;
}

export const CodeLine = Extension.create({
  name: 'codeLine',
  addProseMirrorPlugins: () => [new Plugin({ props: { handleTripleClick: markCodeLine } })],
});
