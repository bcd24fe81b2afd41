import type { AlignedSegment, SpokenWord } from './records.ts';

const PARAGRAPH_GAP_SECONDS = 4;
/** Whoever reads, seeks or makes subtitles needs a time every now and then, also in an hour by one voice. */
const LONGEST = { seconds: 30, characters: 300 };
const ENDS_SENTENCE = /[.!?…。！？]["'”’»）)]*$/;
const ENDS_CLAUSE = /[,;:–、，；]$/;

type Paragraph = AlignedSegment & { words: SpokenWord[] };

/** What each speaker says without a long pause, however long that is. Takes the words in the order of their times. */
export function phrasesOf(
  words: readonly SpokenWord[],
  isAfterCall: (word: SpokenWord) => boolean = () => false,
): Paragraph[] {
  const paragraphs: Paragraph[] = [];
  for (const word of words) {
    const { speaker, source, start, end, isLine } = word;
    const afterCall = isAfterCall(word);
    const open = paragraphs.at(-1);
    const continues =
      open?.speaker === speaker && open.afterCall === afterCall && start - open.end <= PARAGRAPH_GAP_SECONDS;
    if (continues && !isLine && !open.words[0]?.isLine) {
      open.end = Math.max(open.end, end);
      open.words.push(word);
    } else paragraphs.push({ speaker, source, timestamp: start, end, afterCall, text: '', words: [word] });
  }
  return paragraphs;
}

/** The same in lines that can be read. */
export const paragraphsOf = (
  words: readonly SpokenWord[],
  isAfterCall: (word: SpokenWord) => boolean,
): AlignedSegment[] => phrasesOf(words, isAfterCall).flatMap(inReadableLines);

function inReadableLines(paragraph: Paragraph): AlignedSegment[] {
  const lines: AlignedSegment[] = [];
  for (let rest = paragraph.words; rest.length > 0; ) {
    const words = rest.slice(0, lengthOfLine(rest));
    rest = rest.slice(words.length);
    lines.push({
      ...paragraph,
      timestamp: words[0]?.start ?? paragraph.timestamp,
      end: words.reduce((latest, { end }) => Math.max(latest, end), 0),
      text: words.map(({ word }) => word).join(' '),
      words,
    });
  }
  return lines;
}

/** How many words the next line takes: up to the last sentence that still fits, or else the last clause. */
function lengthOfLine(words: readonly SpokenWord[]): number {
  const start = words[0]?.start ?? 0;
  let characters = 0;
  const tooMany = words.findIndex(({ word, end }) => {
    characters += word.length + 1;
    return characters > LONGEST.characters || end - start > LONGEST.seconds;
  });
  if (tooMany === -1) return words.length;
  const fitting = words.slice(0, tooMany);
  const lastOf = (end: RegExp) => fitting.findLastIndex(({ word }) => end.test(word)) + 1;
  return lastOf(ENDS_SENTENCE) || lastOf(ENDS_CLAUSE) || Math.max(1, tooMany);
}
