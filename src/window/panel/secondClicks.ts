const CONTROL = 'button, a, input, textarea, [role], [tabindex], [contenteditable]';

/** Chromium's own bounds of a double click. */
const TWICE = { withinMs: 500, withinPixels: 4 };

/**
 * Whoever clicks twice means one thing. The second click presses nothing that the first has moved or opened under the
 * pointer, closes nothing that it has opened, and leaves the focus where that is wanted by now. Answers its end.
 */
export function followSecondClicks(): () => void {
  let first: Element | null = null;
  let lastPress: PointerEvent | null = null;
  const controlOf = ({ target }: Event) => (target instanceof Element ? target.closest(CONTROL) : null);
  const isOver = (control: Element | null) =>
    control !== first || control?.matches('[aria-expanded]:not(input)') === true;

  function follow(event: MouseEvent): void {
    const { type, detail: clicks } = event;
    const control = controlOf(event);
    if (clicks <= 1) {
      if (type === 'mousedown') first = control;
      return;
    }
    if (isOver(control)) event.stopPropagation();
    if (isOver(control) || (type === 'mousedown' && control?.matches('button'))) event.preventDefault();
  }

  /** Menus open and close at the press, which comes before the mouse's events and counts no clicks. */
  function followPress(press: PointerEvent): void {
    const { timeStamp, clientX, clientY } = lastPress ?? press;
    const isSecond =
      lastPress !== null &&
      press.timeStamp - timeStamp < TWICE.withinMs &&
      Math.hypot(press.clientX - clientX, press.clientY - clientY) <= TWICE.withinPixels;
    lastPress = press;
    // No "mousedown" follows a press that has opened a menu
    if (!isSecond) first = controlOf(press);
    else if (isOver(controlOf(press))) press.stopPropagation();
  }

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  // Below the document: an open layer that has heard the press there waits for its click, and would take a key's for it
  const page = document.documentElement;
  page.addEventListener('pointerdown', followPress, options);
  for (const type of ['mousedown', 'click', 'dblclick'] as const)
    page.addEventListener(type, follow, options);
  return () => listening.abort();
}
