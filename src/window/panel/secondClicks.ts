const CONTROL = 'button, a, input, textarea, [role], [tabindex], [contenteditable]';

/**
 * Whoever clicks twice means one thing. The second click presses nothing that the first has moved or opened under the
 * pointer, closes nothing that it has opened, and leaves the focus where that is wanted by now. Answers its end.
 */
export function followSecondClicks(): () => void {
  let first: Element | null = null;
  function follow(event: MouseEvent): void {
    const { type, detail: clicks, target } = event;
    const control = target instanceof Element ? target.closest(CONTROL) : null;
    if (clicks <= 1) {
      if (type === 'mousedown') first = control;
      return;
    }
    const isOver = control !== first || control?.matches('button[aria-expanded]');
    if (isOver) event.stopPropagation();
    if (isOver || (type === 'mousedown' && control?.matches('button'))) event.preventDefault();
  }
  const listening = new AbortController();
  // Below the document: an open layer that has heard the press there waits for its click, and would take a key's for it
  for (const type of ['mousedown', 'click', 'dblclick'] as const)
    document.documentElement.addEventListener(type, follow, { capture: true, signal: listening.signal });
  return () => listening.abort();
}
