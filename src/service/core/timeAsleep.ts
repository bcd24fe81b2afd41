import { uptime } from 'node:os';

/** The two clocks are not read at the same moment, and a shorter sleep breaks nothing. */
export const SLEPT_MS = 10_000;

/** How long the computer has slept, counted from some moment: only one of the clocks goes on meanwhile. Nobody can set either. */
export const timeAsleep = (): number => uptime() * 1000 - performance.now();
