import { keepsWords } from './keepsWords.ts';
import { hasTextContent } from './translationChain.ts';

const TRANSCRIPT_TAG = /<\/?transcript>/gi;
const LABEL =
  /^(?:(?:sure|okay|certainly)\b[^\n:]*:|here(?:'s| is| are)\b[^\n:]*:|output:|(?:the )?cleaned[^\n:]{0,30}:)\s*/i;
const FENCED = /^```\w*\n([\s\S]*?)\n?```$/;
const QUOTED = /^["“„«]([^"“”„«»]*)["”“»]$/;

const startsLike = (spoken: string, label: string) =>
  spoken.toLowerCase().startsWith(label.slice(0, 4).toLowerCase());

/** Takes off what a model wraps around its answer, unless it was spoken. */
export function unwrapAnswer(spoken: string, answer: string): string {
  let text = answer.replace(TRANSCRIPT_TAG, '').trim();
  const label = LABEL.exec(text)?.[0] ?? '';
  if (label && !startsLike(spoken, label)) text = text.slice(label.length).trim() || text;
  if (!spoken.includes('```')) text = FENCED.exec(text)?.[1]?.trim() || text;
  const mayQuote = /["“„«]|quote/i.test(spoken);
  return (!mayQuote && QUOTED.exec(text)?.[1]?.trim()) || text;
}

/** What a model made of a dictation, as it may be pasted. Fails where the answer is another text than the spoken one. */
export function cleanedText(spoken: string, answer: string): string {
  if (!hasTextContent(answer)) return answer;
  const text = unwrapAnswer(spoken, answer);
  if (keepsWords(spoken, text)) return text;
  throw Object.assign(new Error('The model answered another text than the spoken one'), {
    messageKey: 'hooks.audioRecording.errorDescriptions.cleanupOtherText',
  });
}
