/** Between presses further apart than this the keys were let go: before their first repeat, and once they do repeat. */
const LONGEST_MS = { first: 2000, next: 3000 } as const;
/** How soon the next repeat follows: every 30 ms, but each starts a program, which takes its time on a busy machine. */
const SOON_MS = { first: 300, next: 750 } as const;
/** Nobody presses a key twice that fast. */
const FASTEST_TAPS_MS = 150;

/**
 * GNOME runs a keybinding's command again and again while the keys are held, and never says when they are let go. A
 * press soon after another may be a repeat or a new one: only a repeat is followed by the next at once.
 */
export function withoutRepeats(press: () => void): () => void {
  let last = Number.NEGATIVE_INFINITY;
  let isHeld = false;
  let undecided: ReturnType<typeof setTimeout> | undefined;
  const pressAnew = () => {
    undecided = undefined;
    isHeld = false;
    press();
  };
  return () => {
    const now = performance.now();
    const sinceLast = now - last;
    last = now;
    const state = isHeld ? 'next' : 'first';
    const isRepeat = undecided !== undefined || sinceLast < (isHeld ? SOON_MS.next : FASTEST_TAPS_MS);
    clearTimeout(undecided);
    undecided = undefined;
    if (isRepeat) isHeld = true;
    else if (sinceLast >= LONGEST_MS[state]) pressAnew();
    else undecided = setTimeout(pressAnew, SOON_MS[state]);
  };
}
