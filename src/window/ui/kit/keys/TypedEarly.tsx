import { useLayoutEffect } from 'react';
import { useTranslation } from 'react-i18next';

type TextField = HTMLInputElement | HTMLTextAreaElement;

const isTextField = (element: unknown): element is TextField =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

/** As if the user had typed it there: what reads the field hears of it. */
function typeInto(field: TextField, typed: string): void {
  const prototype = field instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement;
  const value = Object.getOwnPropertyDescriptor(prototype.prototype, 'value');
  value?.set?.call(field, field.value + typed);
  field.dispatchEvent(new Event('input', { bubbles: true }));
  field.setSelectionRange(field.value.length, field.value.length);
}

/** How long the field may take to ask for the focus once it stands. */
const ASKS_WITHIN_MS = 500;

/**
 * Has the focus until a text field takes it. Answers how to give it back where none does: a narrow window hides the
 * chat's.
 */
function catchTyping(label: string): () => void {
  const before = document.activeElement;
  const catcher = document.createElement('input');
  catcher.className = 'sr-only';
  catcher.ariaLabel = label;
  document.body.append(catcher);
  catcher.focus({ preventScroll: true });
  catcher.addEventListener('blur', ({ relatedTarget }) => {
    // The whole window has lost it, and gives it back here
    if (document.activeElement === catcher) return;
    const { value } = catcher;
    // A dialog marks the text of the field that it opens with
    queueMicrotask(() => {
      catcher.remove();
      if (value && isTextField(relatedTarget)) typeInto(relatedTarget, value);
    });
  });
  const giveBack = () => {
    if (document.activeElement !== catcher) return;
    catcher.blur();
    if (before instanceof HTMLElement) before.focus();
  };
  return () => void setTimeout(giveBack, ASKS_WITHIN_MS);
}

/**
 * Stands for a part whose code is on its way, and which opens with the focus in a text field: that gets what is typed until
 * then. The label is the key of its name. A note's text is no such field, and takes files: see `notes/typedAhead.ts`.
 */
export function TypedEarly({ label }: { label: string }) {
  const { t } = useTranslation();
  const name = t(label);
  useLayoutEffect(() => catchTyping(name), [name]);
  return null;
}
