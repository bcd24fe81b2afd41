export type Substitution = readonly [pasted: string, edited: string];

/** Where more than that has changed, a text was written anew, and comparing it would hold up the service. */
const MOST_COMPARISONS = 4_000_000;

/**
 * The words that were put in place of others. Of several changed words in a row only the last old and the first new
 * one make a pair, for nobody can tell which belong together.
 */
export function findSubstitutions(pasted: readonly string[], edited: readonly string[]): Substitution[] {
  if (pasted.length * edited.length > MOST_COMPARISONS) return [];
  const common = countCommonWords(pasted, edited);
  const pairs: Substitution[] = [];
  let [left, right] = [pasted.length, edited.length];
  /** The new word right after those that are left. */
  let inserted: string | undefined;
  while (left > 0 || right > 0) {
    if (left > 0 && right > 0 && isSame(pasted[left - 1], edited[right - 1])) {
      inserted = undefined;
      left--;
      right--;
    } else if (right > 0 && (left === 0 || at(common, left, right - 1) >= at(common, left - 1, right))) {
      inserted = edited[--right];
    } else {
      const removed = pasted[--left] ?? '';
      if (inserted !== undefined) pairs.unshift([removed, inserted]);
      inserted = undefined;
    }
  }
  return pairs;
}

const isSame = (one = '', other = '') => one.toLowerCase() === other.toLowerCase();
const at = (table: readonly Uint16Array[], row: number, column: number) => table[row]?.[column] ?? 0;

/** How many words the beginnings of the two texts share in order, by the length of each beginning. */
function countCommonWords(pasted: readonly string[], edited: readonly string[]): Uint16Array[] {
  const words = edited.map((word) => word.toLowerCase());
  let above = new Uint16Array(words.length + 1);
  const table = [above];
  for (const word of pasted.map((text) => text.toLowerCase())) {
    const counts = new Uint16Array(words.length + 1);
    for (let column = 0; column < words.length; column++) {
      const [before = 0, beside = 0] = [above[column], above[column + 1]];
      counts[column + 1] = words[column] === word ? before + 1 : Math.max(beside, counts[column] ?? 0);
    }
    table.push(counts);
    above = counts;
  }
  return table;
}
