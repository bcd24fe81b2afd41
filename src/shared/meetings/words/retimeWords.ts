/*
 * Moves the times of one recogniser's words onto those of another while keeping the first one's
 * text. matchWords pairs the words by spelling and nearness, block by block; retimeWords turns the
 * pairs into anchors, and placeBetween fits the unmatched words in between. With too few pairs the
 * words come back untouched. Both lists must be in time order for the reference window to move
 * forward.
 */
import { clamp } from '../../clamp.ts';
import { sharedInOrder } from '../../sharedInOrder.ts';
import { FLUID_EMISSION_LAG_SECONDS, type TimedWord } from './timedWords.ts';

const MATCH_BLOCK = 200;
const MATCH_REACH_SECONDS = 5;

type Pair = [word: number, reference: number];

/** A word that both engines heard, with the times of each. */
interface Anchor<Word = TimedWord> {
  /**
   * Position in the words to be retimed, not in the reference.
   */
  index: number;
  heard: Word;
  timed: Word;
}

/**
 * Case and punctuation don't count. A word of marks alone gives an empty key, which commonRun
 * refuses to match.
 */
const matchKey = ({ word }: TimedWord) => word.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');

/** Gives one engine's words the tighter times of another's, less that one's lag. */
export function retimeWords<Word extends TimedWord>(
  words: Word[],
  reference: readonly TimedWord[],
  lag = FLUID_EMISSION_LAG_SECONDS,
  reach = MATCH_REACH_SECONDS,
): Word[] {
  const anchors = matchWords(words, reference, reach).map(([index, match]): Anchor<Word> => {
    const [heard, { start, end }] = [words[index] as Word, reference[match] as TimedWord];
    const from = Math.max(0, start - lag);
    return { index, heard, timed: { ...heard, start: from, end: Math.max(from, end - lag) } };
  });
  // They did not hear the same speech: another language, say.
  if (anchors.length === 0 || anchors.length < words.length / 2) return words;
  // Anchors ascend by index, so one cursor is enough: anchors[next - 1] is the last one passed,
  // anchors[next] the one ahead.
  let next = 0;
  return words.map((word, index) => {
    const after = anchors[next];
    if (after?.index === index) {
      next++;
      return after.timed;
    }
    const place = placeBetween(anchors[next - 1], after);
    return { ...word, start: place(word.start), end: Math.max(place(word.start), place(word.end)) };
  });
}

/**
 * Between two anchors the heard gap is stretched or squeezed into the timed one: heard 2 to 4 and
 * timed 1.8 to 2.8 give a factor of 0.5, so 3 becomes 2.3. Beyond the outer anchors, times shift
 * by the nearest one's difference. The limits keep a word from crossing an anchor.
 */
function placeBetween(before: Anchor | undefined, after: Anchor | undefined): (time: number) => number {
  if (before && after) {
    // Timed anchors may overlap; the gap then shrinks to nothing instead of running backwards.
    const [from, to] = [before.timed.end, Math.max(before.timed.end, after.timed.start)];
    const heardSpan = after.heard.start - before.heard.end;
    const factor = heardSpan > 0 ? (to - from) / heardSpan : 0;
    return (time) => clamp(from + (time - before.heard.end) * factor, from, to);
  }
  if (after) return (time) => clamp(time + after.timed.start - after.heard.start, 0, after.timed.start);
  if (before) return (time) => Math.max(before.timed.end, time + before.timed.end - before.heard.end);
  return (time) => time;
}

/** The longest common run of words that lie near each other in time, found block by block. */
export function matchWords(
  words: readonly TimedWord[],
  reference: readonly TimedWord[],
  reach = MATCH_REACH_SECONDS,
): Pair[] {
  const pairs: Pair[] = [];
  let first = 0;
  for (let start = 0; start < words.length; start += MATCH_BLOCK) {
    const block = words.slice(start, start + MATCH_BLOCK);
    const starts = block.map((word) => word.start);
    const [earliest, latest] = [Math.min(...starts), Math.max(...starts)];
    // Past the end of the reference the fallback makes the test false, which ends the loop.
    while ((reference[first]?.start ?? earliest) < earliest - reach) first++;
    let end = first;
    while (end < reference.length && (reference[end]?.start ?? 0) <= latest + reach) end++;
    for (const [word, match] of commonRun(block, reference.slice(first, end), reach)) {
      pairs.push([start + word, first + match]);
    }
    // The next block starts behind the last matched reference word, so none is paired twice and
    // the pairs stay in order.
    first = Math.max(first, (pairs.at(-1)?.[1] ?? -1) + 1);
  }
  return pairs;
}

function commonRun(words: readonly TimedWord[], reference: readonly TimedWord[], reach: number): Pair[] {
  const [keys, referenceKeys] = [words.map(matchKey), reference.map(matchKey)];
  const isSame = (row: number, column: number) =>
    keys[row] !== '' &&
    keys[row] === referenceKeys[column] &&
    Math.abs((words[row]?.start ?? 0) - (reference[column]?.start ?? 0)) <= reach;
  return sharedInOrder(words.length, reference.length, isSame);
}
