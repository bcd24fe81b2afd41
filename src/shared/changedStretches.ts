import { sharedInOrder } from './sharedInOrder.ts';

interface Stretch {
  from: number;
  to: number;
  otherFrom: number;
  otherTo: number;
}

/** Where two texts differ, between the words that they share in one order. */
export function changedStretches(
  words: readonly string[],
  others: readonly string[],
  isSame: (word: string, other: string) => boolean,
): Stretch[] {
  const stretches: Stretch[] = [];
  const end = [words.length, others.length] as const;
  const isShared = (at: number, otherAt: number) => isSame(words[at] ?? '', others[otherAt] ?? '');
  let [from, otherFrom] = [0, 0];
  for (const [to, otherTo] of [...sharedInOrder(...end, isShared), end]) {
    if (to > from || otherTo > otherFrom) stretches.push({ from, to, otherFrom, otherTo });
    [from, otherFrom] = [to + 1, otherTo + 1];
  }
  return stretches;
}
