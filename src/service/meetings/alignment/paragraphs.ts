import type { AlignedSegment, SpokenWord } from './records.ts';

const PARAGRAPH_GAP_SECONDS = 4;

/** What one speaker says without a long pause is one paragraph. Takes the words in the order of their times. */
export function paragraphsOf(
  words: readonly SpokenWord[],
  isAfterCall: (word: SpokenWord) => boolean,
): AlignedSegment[] {
  const paragraphs: Array<AlignedSegment & { words: SpokenWord[] }> = [];
  for (const word of words) {
    const { speaker, source, start, end, word: text } = word;
    const afterCall = isAfterCall(word);
    const open = paragraphs.at(-1);
    if (
      open?.speaker === speaker &&
      open.afterCall === afterCall &&
      start - open.end <= PARAGRAPH_GAP_SECONDS
    ) {
      open.text += ` ${text}`;
      open.end = Math.max(open.end, end);
      open.words.push(word);
    } else paragraphs.push({ speaker, source, timestamp: start, end, afterCall, text, words: [word] });
  }
  return paragraphs;
}
