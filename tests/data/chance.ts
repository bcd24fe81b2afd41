import { numbersOf } from './numbersOf.ts';

export type Chance = ReturnType<typeof chance>;

/** The same choices every time. */
export function chance(seed: number) {
  const next = numbersOf(seed);
  const between = (low: number, high: number) => Math.floor(low + next() * (high - low + 1));
  return {
    between,
    /** With the likelihood of `share`. */
    is: (share: number) => next() < share,
    pick: <T>(...of: T[]) => of[between(0, of.length - 1)] as T,
  };
}
