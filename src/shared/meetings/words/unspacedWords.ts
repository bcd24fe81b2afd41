import { endsUnspaced, isUnspaced } from '../../unspaced.ts';

const HAS_WORD = /[\p{L}\p{N}]/u;
const WORDS = new Intl.Segmenter('und', { granularity: 'word' });

/** Between Chinese and Japanese words there is no blank. */
export const standTogether = (before: string, next: string): boolean =>
  endsUnspaced(before.slice(-2)) && endsUnspaced(String.fromCodePoint(next.codePointAt(0) ?? 0));

/** "今日は寒い。" as 今日, は and 寒い。 A text in which blanks part the words is one. */
export function splitUnspaced(text: string): string[] {
  if (!isUnspaced(text)) return [text];
  const words: string[] = [];
  for (const { segment, isWordLike } of WORDS.segment(text)) {
    const open = words.at(-1);
    const isNext = isWordLike && HAS_WORD.test(open ?? '') && standTogether(open ?? '', segment);
    if (open === undefined || isNext) words.push(segment);
    else words[words.length - 1] = open + segment;
  }
  return words;
}

/** All words of a written text. A blank between two that need none stays with the second. */
export function wordsIn(text: string): string[] {
  const words: string[] = [];
  for (const piece of text.split(/\s+/).filter(Boolean)) {
    const isApart = standTogether(words.at(-1) ?? '', piece);
    words.push(...splitUnspaced(piece).map((word, at) => (isApart && at === 0 ? ` ${word}` : word)));
  }
  return words;
}

/** What has to be put between two words, of which the second may bring its own blank. */
export const blankBetween = (before: string, next: string): string =>
  next.startsWith(' ') || standTogether(before, next) ? '' : ' ';

/** What `wordsIn` has parted, as it was written. */
export const joinWords = (words: ReadonlyArray<{ word: string }>): string =>
  words
    .map(({ word }, at) => blankBetween(words[at - 1]?.word ?? '', word) + word)
    .join('')
    .trimStart();
