/** Longer than GNOME waits before a held key repeats. */
const FIRST_REPEAT_MS = 1000;
/** Longer than it waits between two repeats. */
const NEXT_REPEAT_MS = 150;

/**
 * GNOME runs a keybinding's command again and again while the keys are held, and never says when they are let go. A
 * press soon after another may be the first repeat or a new one: only a repeat is followed by the next at once.
 */
export function withoutRepeats(press: () => void): () => void {
  let last = Number.NEGATIVE_INFINITY;
  let undecided: ReturnType<typeof setTimeout> | undefined;
  return () => {
    const now = performance.now();
    const sinceLast = now - last;
    last = now;
    clearTimeout(undecided);
    if (sinceLast >= FIRST_REPEAT_MS) press();
    else if (sinceLast >= NEXT_REPEAT_MS) undecided = setTimeout(press, NEXT_REPEAT_MS);
  };
}
