// What becomes of a text, in the words of any language.
import { groupBy } from '../../../shared/groupBy.ts';

export interface Word {
  /** In small letters. */
  text: string;
  /** Whether it has a capital that no beginning gives it. */
  isName: boolean;
}

export interface Sentence {
  text: string;
  words: Word[];
}

const SENTENCES = new Intl.Segmenter('und', { granularity: 'sentence' });
const WORDS = new Intl.Segmenter('und', { granularity: 'word' });
/** Of an item or a heading. */
const SIGN = /^\s*(?:(?:[-*+•>]|#+|\p{N}+[.)])\s+)+/u;
const TICK = /^\[[ x]\]\s+/i;
/** Languages write 8,000 and 8.000, 3.5 and 3,5. */
const THOUSANDS = /(?<=\p{N})[.,’'](?=\p{N}{3}(?!\p{N}))/gu;
const DECIMALS = /(?<=\p{N}),(?=\p{N})/gu;

/** "Mrs." ends no sentence. */
const SHORT_END = /(?<!\p{L})\p{L}{1,3}\.\s*$/u;

function piecesOf(line: string): string[] {
  const pieces: string[] = [];
  for (const { segment } of SENTENCES.segment(line)) {
    const last = pieces.at(-1) ?? '';
    if (SHORT_END.test(last)) pieces[pieces.length - 1] = last + segment;
    else pieces.push(segment);
  }
  return pieces;
}

const wordsOfSentence = (text: string): Word[] =>
  [...WORDS.segment(text.normalize('NFKC'))]
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }, at) => ({
      text: segment.toLowerCase().replace(THOUSANDS, '').replace(DECIMALS, '.'),
      isName: at > 0 && /^\p{Lu}\p{L}/u.test(segment),
    }));

export const sentencesOf = (text: string): Sentence[] =>
  text
    .split('\n')
    .flatMap((line) => piecesOf(line.replace(SIGN, '')))
    .map((text) => ({ text: text.trim(), words: wordsOfSentence(text.replace(TICK, '')) }))
    .filter(({ words }) => words.length > 0);

export const wordsIn = (text: string): Word[] => sentencesOf(text).flatMap(({ words }) => words);

/** Those of the first that the second lacks, however often each stands there. */
function lacking<Item>(
  items: readonly Item[],
  others: readonly Item[],
  keyOf: (item: Item) => string,
): Item[] {
  const left = groupBy(others, keyOf);
  return items.filter((item) => !left.get(keyOf(item))?.pop());
}

export const lackingWords = (words: readonly Word[], others: readonly Word[]): Word[] =>
  lacking(words, others, ({ text }) => text);

/** For a reader who knows the old text: what goes and what comes, without all that stays. */
export function describeChange(before: string, after: string): string {
  const [old, written] = [sentencesOf(before), sentencesOf(after)];
  const textOf = ({ text }: Sentence) => text;
  return [
    ...lacking(old, written, textOf).map(({ text }) => `− ${text}`),
    ...lacking(written, old, textOf).map(({ text }) => `+ ${text}`),
  ].join('\n');
}
