import { isUnspaced } from '../unspaced.ts';

/** One subtitle, in seconds. */
export interface Cue {
  start: number;
  end: number;
  text: string;
}

const LONGEST_SECONDS = 7;
const LINE_WIDTH = 42;
const LINES = 2;

const SENTENCE_END = /(?<=[.!?…]["'”’»)]*\s+|[。！？][”’」』）]*)/u;
const WIDE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー、。，！？「」『』（）]/gu;

const widthOf = (text: string): number => text.trimEnd().replace(WIDE, 'xx').length;

/** What no line may break: a word with its punctuation. Where no blanks part them, words have to be found. */
function unbreakable(text: string): string[] {
  return (text.match(/\S+\s*/g) ?? []).flatMap((token) => {
    if (!isUnspaced(token)) return token;
    const words: string[] = [];
    for (const { segment, isWordLike } of new Intl.Segmenter('und', { granularity: 'word' }).segment(token))
      if (isWordLike || words.length === 0) words.push(segment);
      else words[words.length - 1] += segment;
    return words;
  });
}

/** So many parts of about the same width. */
function partsOf(text: string, count: number): string[] {
  const width = widthOf(text) / count;
  const parts = [''];
  for (const word of unbreakable(text)) {
    const last = parts.length - 1;
    if (parts.length < count && widthOf(parts.join('')) >= width * parts.length) parts.push(word);
    else parts[last] += word;
  }
  return parts;
}

const inLines = (text: string): string =>
  text.includes('\n')
    ? text.trim()
    : partsOf(text, Math.min(LINES, Math.ceil(widthOf(text) / LINE_WIDTH)))
        .map((line) => line.trim())
        .join('\n');

/**
 * Spreads a long text over subtitles that can be read. Its words are taken to be spoken at an even pace, and the
 * speaker's name stands before the first.
 */
export function cuesOf({ start, end, text }: Cue, name = ''): Cue[] {
  const secondsOf = (part: string) => ((end - start) * part.length) / (text.length || 1);
  const cuesFor = (part: string, before = '') =>
    Math.max(widthOf(before + part) / (LINES * LINE_WIDTH), secondsOf(part) / LONGEST_SECONDS);
  const parts: string[] = [];
  for (const sentence of text.split(SENTENCE_END)) {
    const last = parts.at(-1);
    const before = parts.length < 2 ? name : '';
    if (last !== undefined && cuesFor(last + sentence, before) <= 1)
      parts[parts.length - 1] = last + sentence;
    else parts.push(...partsOf(sentence, Math.ceil(cuesFor(sentence, before)) || 1));
  }
  let at = start;
  return parts.map((part, index) => {
    const shown = inLines(index === 0 ? name + part : part);
    const cue = { start: at, end: at + Math.min(secondsOf(part), LONGEST_SECONDS), text: shown };
    at += secondsOf(part);
    return cue;
  });
}
