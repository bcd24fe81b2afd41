export type Dice = ReturnType<typeof diceFor>;

/** Chance, the same for each seed. */
export function diceFor(seed: number) {
  let state = seed * 2_654_435_761;
  function share(): number {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }
  const between = (low: number, high: number) => low + Math.floor(share() * (high - low + 1));
  return {
    share,
    between,
    /** Whether something happens that does so in this share of all cases. */
    falls: (likelihood: number): boolean => share() < likelihood,
    pick: <One>(of: readonly One[]): One | undefined => of[between(0, of.length - 1)],
    shuffled: <One>(of: readonly One[]): One[] =>
      of
        .map((one) => ({ one, place: share() }))
        .sort((a, b) => a.place - b.place)
        .map(({ one }) => one),
    /** Around 0, mostly less than 1 away. */
    normal: () => Math.sqrt(-2 * Math.log(1 - share())) * Math.cos(2 * Math.PI * share()),
  };
}
