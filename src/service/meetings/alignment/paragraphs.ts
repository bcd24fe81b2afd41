import { endsSentence } from '../../../shared/meetings/words/timedWords.ts';
import { joinWords } from '../../../shared/meetings/words/unspacedWords.ts';
import type { AlignedSegment, SpokenWord } from './records.ts';

const PARAGRAPH_GAP_SECONDS = 4;
/** Whoever reads, seeks or makes subtitles needs a time every now and then, also in an hour by one voice. */
const LONGEST = { seconds: 30, characters: 300 };
/** Whoever goes on within this time was not interrupted. */
const BREATH_SECONDS = 1;

type Paragraph = AlignedSegment & { words: SpokenWord[] };

const endsClause = ({ word }: SpokenWord) => /[,;:–、，；]$/.test(word);

/** Both tracks may speak at once. A "yes" from the one cuts no sentence of the other in two. */
function isMidSentence({ source, words, end }: Paragraph, between: Paragraph, start: number): boolean {
  const last = words.at(-1);
  return source !== between.source && start - end <= BREATH_SECONDS && !!last && !endsSentence(last);
}

/** What each speaker says without a long pause, however long that is. Takes the words in the order of their times. */
export function phrasesOf(
  words: readonly SpokenWord[],
  isAfterCall: (word: SpokenWord) => boolean = () => false,
): Paragraph[] {
  const paragraphs: Paragraph[] = [];
  for (const word of words) {
    const { speaker, source, start, end, isLine } = word;
    const afterCall = isAfterCall(word);
    const [before, latest] = [paragraphs.at(-2), paragraphs.at(-1)];
    const goesOn = before && latest && before.speaker === speaker && isMidSentence(before, latest, start);
    const open = goesOn ? before : latest;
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
      text: joinWords(words),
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
  const lastSentence = fitting.findLastIndex(endsSentence) + 1;
  return lastSentence || fitting.findLastIndex(endsClause) + 1 || Math.max(1, tooMany);
}
