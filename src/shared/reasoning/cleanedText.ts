import { hasTextContent } from '../looseJson.ts';
import { differenceOf } from './differenceOf.ts';
import { stemsOf } from './spokenWords.ts';
import { withoutRemark } from './withoutRemark.ts';

const TRANSCRIPT_TAG = /<\/?transcript>/gi;
const LABEL =
  /^(?:(?:sure|okay|certainly)\b[^\n:]*:|here(?:'s| is| are)\b[^\n:]*:|output:|(?:the )?cleaned[^\n:]{0,30}:)\s*/i;
const FENCED = /^```\w*\n([\s\S]*?)\n?```$/;
const QUOTED = /^["“„«]([^"“”„«»]*)["”“»]$/;

const SPOKEN_SHARE = 0.75;

/** Whether the user has begun like this himself, perhaps after an "um". */
function isSpoken(label: string, spoken: string): boolean {
  const words = [...stemsOf(label)];
  const begin = [...stemsOf(spoken)].slice(0, 2 * words.length);
  return words.filter((word) => begin.includes(word)).length >= SPOKEN_SHARE * words.length;
}

function withoutLabel(spoken: string, text: string): string {
  const label = LABEL.exec(text)?.[0] ?? '';
  return (label && !isSpoken(label, spoken) && text.slice(label.length).trim()) || text;
}

/** `source` is what was said, and may have quoted somebody. */
export function withoutQuotes(source: string, text: string): string {
  const mayQuote = /["“„«]|quote/i.test(source);
  return (!mayQuote && QUOTED.exec(text)?.[1]?.trim()) || text;
}

/** Takes off what a model puts around its answer, unless it stood in the source. */
export function unwrapAnswer(source: string, answer: string, language?: string): string {
  const text = withoutRemark(answer.trim(), { from: source, language }).trim();
  const isFenced = !source.includes('```') && FENCED.exec(text)?.[1]?.trim();
  return withoutQuotes(source, isFenced || text);
}

/** What a model made of a dictation, as it may be pasted. Fails where the answer is another text than the spoken one. */
export function cleanedText(spoken: string, answer: string): string {
  if (!hasTextContent(answer)) return answer;
  const text = unwrapAnswer(spoken, withoutLabel(spoken, answer.replace(TRANSCRIPT_TAG, '').trim()));
  const difference = differenceOf(spoken, text);
  if (!difference) return text;
  throw Object.assign(new Error(`The model answered another text than the spoken one: ${difference}`), {
    messageKey: 'hooks.audioRecording.errorDescriptions.cleanupOtherText',
  });
}
