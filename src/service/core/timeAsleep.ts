/** A clock that is set by a second or two is no sleep. */
export const SLEPT_MS = 10_000;

/** How long the computer has slept, counted from some moment: only one of the clocks goes on meanwhile. */
export const timeAsleep = (): number => Date.now() - performance.now();
