/** Longer than GNOME waits before a held key repeats, also while it is busy with the start of a recording. */
const FIRST_REPEAT_MS = 2000;
/** Longer than it waits between two repeats. */
const NEXT_REPEAT_MS = 150;
/** A busy desktop pauses the repeats for a while, and then goes on with them unevenly. */
const PAUSE_MS = 10_000;
const UNEVEN_REPEAT_MS = 300;

/**
 * GNOME runs a keybinding's command again and again while the keys are held, and never says when they are let go. A
 * press soon after another may be a repeat or a new one: only a repeat is followed by the next at once.
 */
export function withoutRepeats(press: () => void): () => void {
  let last = Number.NEGATIVE_INFINITY;
  let repeats = false;
  let undecided: ReturnType<typeof setTimeout> | undefined;
  const pressAnew = () => {
    repeats = false;
    press();
  };
  return () => {
    const now = performance.now();
    const sinceLast = now - last;
    last = now;
    clearTimeout(undecided);
    if (sinceLast < NEXT_REPEAT_MS) repeats = true;
    else if (sinceLast >= (repeats ? PAUSE_MS : FIRST_REPEAT_MS)) pressAnew();
    else undecided = setTimeout(pressAnew, repeats ? UNEVEN_REPEAT_MS : NEXT_REPEAT_MS);
  };
}
