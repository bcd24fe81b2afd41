// What a language model gets to name a note by, and what is kept of its answer.

const EXCERPT_LENGTH = 1800;
/** The first begins a little in: calls open with small talk. */
const EXCERPT_STARTS = [0.08, 0.4, 0.72];
const LINE_REACH = 200;
const TOO_LONG = 100;

const QUOTES = `"'“”‘’„‚«»「」『』《》`;
/** At one end alone these are mostly part of a word. */
const APOSTROPHES = `'‘’`;

const isQuote = (character: string | undefined) => character !== undefined && QUOTES.includes(character);

export function meetingTitleExcerpts(transcript: string): string {
  if (transcript.length <= EXCERPT_LENGTH * EXCERPT_STARTS.length) return transcript;
  return EXCERPT_STARTS.map((fraction) => {
    const wanted = Math.floor(transcript.length * fraction);
    const lineBreak = transcript.lastIndexOf('\n', wanted);
    const start = lineBreak !== -1 && wanted - lineBreak < LINE_REACH ? lineBreak + 1 : wanted;
    return transcript.slice(start, start + EXCERPT_LENGTH).trim();
  }).join('\n[...]\n');
}

function withoutStrayQuote(title: string): string {
  const [only, ...others] = [...title].filter(isQuote);
  if (!only || others.length > 0) return title;
  if (title === only) return '';
  const isStray = !APOSTROPHES.includes(only) && (title.startsWith(only) || title.endsWith(only));
  return isStray ? title.replace(only, '').trim() : title;
}

/** Small models write a heading, or go on after the title. */
const firstLineOf = (answer: string): string =>
  answer
    .trim()
    .replace(/\n.*/s, '')
    .replace(/^#+\s+|\*\*/g, '')
    .trim();

/** Empty when the answer is no title. */
export function sanitizeGeneratedTitle(answer: string): string {
  let title = firstLineOf(answer);
  while (title.length >= 2 && isQuote(title[0]) && isQuote(title.at(-1))) title = title.slice(1, -1).trim();
  title = withoutStrayQuote(title);
  return title.length < TOO_LONG ? title : '';
}
