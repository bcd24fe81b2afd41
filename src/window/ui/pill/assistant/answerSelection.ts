import { isEditableTarget } from '../../kit/keys/isEditableTarget.ts';

/** Null for a selection that is blank or reaches beyond the element. */
export function getSelectionInside(root: Element | null): string | null {
  const selection = getSelection();
  if (!root || !selection?.rangeCount || selection.isCollapsed) return null;
  const text = selection.toString();
  return root.contains(selection.getRangeAt(0).commonAncestorContainer) && text.trim() ? text : null;
}

/** What a C outside of a field copies: with the command key the selection, alone the whole answer. */
export function copyKeyOf(event: KeyboardEvent): 'selection' | 'answer' | null {
  if (event.key.toLowerCase() !== 'c' || event.altKey || isEditableTarget(event.target)) return null;
  if (event.ctrlKey || event.metaKey) return 'selection';
  // A capital letter begins a sentence
  return event.shiftKey ? null : 'answer';
}
