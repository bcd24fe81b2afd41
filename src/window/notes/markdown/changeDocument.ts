import type { Node } from '@tiptap/pm/model';
import type { EditorState, Transaction } from '@tiptap/pm/state';
import { ReplaceStep } from '@tiptap/pm/transform';

/**
 * Replaces only what differs. So the caret stays where it was, and the user takes back his own changes alone, and not
 * this one.
 */
export function changeDocument({ doc, tr }: EditorState, next: Node): Transaction {
  const start = doc.content.findDiffStart(next.content);
  const end = doc.content.findDiffEnd(next.content);
  if (start === null || !end) return tr;
  // Where "aa" becomes "aaa" the same letters count from both ends
  const shared = Math.max(0, start - Math.min(end.a, end.b));
  const change = new ReplaceStep(start, end.a + shared, next.slice(start, end.b + shared));
  return tr.step(change).setMeta('addToHistory', false);
}
