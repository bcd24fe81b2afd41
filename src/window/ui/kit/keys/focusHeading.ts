/** A screen reader has noticed by then that a pressed button is gone. Of a focus that comes sooner it says nothing. */
export const BUTTON_MISSED_MS = 150;

/** The keys and a screen reader go on from there. */
export function focusHeading(heading: HTMLElement | null): void {
  if (!heading) return;
  heading.tabIndex = -1;
  heading.focus({ preventScroll: true });
}
