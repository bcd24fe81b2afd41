import { isFocusFree } from './freeFocus.ts';

/** A screen reader has noticed by then that a pressed button is gone. Of a focus that comes sooner it says nothing. */
const BUTTON_MISSED_MS = 150;

/** The keys and a screen reader go on from there. */
export function focusHeading(heading: HTMLElement | null): void {
  if (!heading) return;
  heading.tabIndex = -1;
  heading.focus({ preventScroll: true });
}

/** Once that is noticed. Whoever has gone on by the keys meanwhile stays where he is, and his next key is not lost. */
export function focusHeadingLater(find: () => HTMLElement | null): () => void {
  const left = document.activeElement;
  const timer = setTimeout(() => {
    if (document.activeElement === left || isFocusFree()) focusHeading(find());
  }, BUTTON_MISSED_MS);
  return () => clearTimeout(timer);
}
