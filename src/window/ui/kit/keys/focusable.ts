/**
 * Decides by one selector what the keys can reach, for a single element or for a whole place in
 * document order.
 */
const FOCUSABLE =
  ':is(button, a[href], input, select, textarea, [tabindex]):not(:disabled, [tabindex="-1"], [aria-hidden="true"], [inert], [inert] *)';

export const isFocusable = (element: Element): element is HTMLElement => element.matches(FOCUSABLE);

/** What Tab stops at, in its order. */
export const focusableIn = (place: ParentNode): HTMLElement[] => [
  ...place.querySelectorAll<HTMLElement>(FOCUSABLE),
];
