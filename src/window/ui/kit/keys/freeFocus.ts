let passedTo: Element | null = null;

document.addEventListener('focusin', () => {
  passedTo = null;
});

/** For a focus whose element has gone away. It stays free for whoever wants it. */
export function passFocusTo(element: HTMLElement): void {
  element.focus({ preventScroll: true });
  passedTo = element;
  // Nothing moves under a pointer, but whoever goes by keys must see where he is
  if (element.matches(':focus-visible')) element.scrollIntoView({ block: 'nearest' });
  // The next space bar would press what nobody has chosen. The Tab key goes on from here all the same
  else if (element.matches('button')) element.blur();
}

/** Nobody has chosen where the focus is, so that a view may take it. */
export function isFocusFree(): boolean {
  const focused = document.activeElement;
  return focused === null || focused === document.body || focused === passedTo;
}
