import { changedStretches } from '../../../shared/changedStretches.ts';

export type Substitution = readonly [pasted: string, edited: string];

/** Where more than that has changed, a text was written anew, and comparing it would hold up the service. */
const MOST_COMPARISONS = 4_000_000;

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/**
 * The words that were put in place of others. Of several changed words in a row only the last old and the first new
 * one make a pair, for nobody can tell which belong together.
 */
export function findSubstitutions(pasted: readonly string[], edited: readonly string[]): Substitution[] {
  if (pasted.length * edited.length > MOST_COMPARISONS) return [];
  return changedStretches(pasted, edited, isSame)
    .filter(({ from, to, otherFrom, otherTo }) => to > from && otherTo > otherFrom)
    .map(({ to, otherFrom }) => [pasted[to - 1] ?? '', edited[otherFrom] ?? '']);
}
