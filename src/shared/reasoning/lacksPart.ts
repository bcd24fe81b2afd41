import { CORRECTIONS, FILLERS } from './slips.ts';
import { type SpokenWord, wordsBehindFigures, wordsInOrder } from './spokenWords.ts';

/** A slip of the tongue with its correction has no more words. */
const LONGEST_SLIP = 10;
/** "What was it?" is a sentence that nobody misses. */
const LONGEST_ASIDE = 4;
/** "And I think that" goes within a sentence, too. */
const LONGEST_PHRASE = 3;
/** A word that survives by chance, such as "the", does not end what is missing around it. */
const SURVIVOR = 3;
const SENTENCE_END = /[.!?…。！？\n]/;

/** The most words that two texts have in the same order, as pairs of their places. */
function sharedWords(one: readonly SpokenWord[], other: readonly SpokenWord[]): Array<[number, number]> {
  const width = other.length + 1;
  const longest = new Uint16Array((one.length + 1) * width);
  const at = (row: number, column: number) => longest[row * width + column] ?? 0;
  const isSame = (row: number, column: number) => one[row]?.stem === other[column]?.stem;
  for (let row = one.length - 1; row >= 0; row--) {
    for (let column = other.length - 1; column >= 0; column--) {
      longest[row * width + column] = isSame(row, column)
        ? at(row + 1, column + 1) + 1
        : Math.max(at(row + 1, column), at(row, column + 1));
    }
  }
  const pairs: Array<[number, number]> = [];
  for (let [row, column] = [0, 0]; row < one.length && column < other.length; ) {
    if (isSame(row, column)) pairs.push([row++, column++]);
    else if (at(row + 1, column) >= at(row, column + 1)) row++;
    else column++;
  }
  return pairs;
}

/** How many of the last words before a gap its end says once more: "on the table in the (hall, on the table in the) kitchen". */
function countRepeated(said: readonly SpokenWord[], from: number, to: number): number {
  let count = 0;
  while (count < Math.min(from, to - from) && said[from - 1 - count]?.stem === said[to - 1 - count]?.stem)
    count++;
  return count;
}

/** Whether these words are whole sentences, or the end of the text. A slip is neither: its correction follows it. */
function areWhole(spoken: string, said: readonly SpokenWord[], from: number, to: number): boolean {
  const beginsAt = (place: number) =>
    place === 0 || SENTENCE_END.test(spoken.slice(said[place - 1]?.end, said[place]?.start));
  if (to === said.length) return true;
  // "I am late. I will call" without its first sentence may as well lack "am late. I"
  return Array.from({ length: countRepeated(said, from, to) + 1 }, (_, by) => by).some(
    (by) => beginsAt(from - by) && beginsAt(to - by),
  );
}

/**
 * Whether the speaker took these back: "on Tuesday, no wait, on Wednesday". What begins with "no" denies what follows.
 * Languages without blanks between their words have no such list.
 */
const isSlip = (slip: readonly SpokenWord[]): boolean =>
  slip.some(({ stem, weight }, place) => (place > 0 && CORRECTIONS.has(stem)) || weight === 0.5);

/** Whether a part of what was spoken is missing, however much of the rest is there. */
export function lacksPart(spokenText: string, cleanedText: string): boolean {
  const [spoken, cleaned] = [spokenText.normalize('NFKC'), cleanedText.normalize('NFKC')];
  const [said, written] = [wordsInOrder(spoken), wordsInOrder(cleaned)];
  const end = [said.length, written.length] as const;
  let [from, column, missing] = [0, 0, 0];
  for (const [to, nextColumn] of [...sharedWords(said, written), end]) {
    const gap = said.slice(from, to);
    const instead = cleaned.slice(written[column - 1]?.end ?? 0, written[nextColumn]?.start);
    const passed = gap.reduce((sum, { weight }) => sum + weight, 0);
    const lost = passed - (nextColumn - column) - wordsBehindFigures(instead, 1);
    missing = Math.max(0, missing + lost);
    const fillers = gap.filter(({ stem }) => FILLERS.has(stem)).length;
    const meant = lost - fillers - countRepeated(said, from, to);
    const isCut = nextColumn === column && meant > LONGEST_PHRASE && !isSlip(gap);
    if (missing > LONGEST_SLIP || isCut || (lost > LONGEST_ASIDE && areWhole(spoken, said, from, to)))
      return true;
    missing = Math.max(0, missing - SURVIVOR);
    [from, column] = [to + 1, nextColumn + 1];
  }
  return false;
}
