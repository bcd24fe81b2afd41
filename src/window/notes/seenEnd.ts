export const pageOf = (pane: Element): Element => pane.closest('.note-page') ?? pane;

/**
 * Where a pane is covered by what floats over the end of its page. In a low window the pane reaches below the page, until
 * the head has scrolled away.
 */
export function seenEndOf(pane: Element): number {
  const end = Math.min(...[pageOf(pane), pane].map((one) => one.getBoundingClientRect().bottom));
  return end - (Number.parseFloat(getComputedStyle(pane).scrollPaddingBottom) || 0);
}
