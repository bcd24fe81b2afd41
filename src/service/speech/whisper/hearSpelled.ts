import type { LocalTranscriptionResult } from '../localTranscriptionResult.ts';
import type { InferenceOptions } from './whisperInference.ts';
import { isNameDoubted, parseWhisperResult, surenessOf } from './whisperResult.ts';

interface Names {
  /** Words that the recogniser should know, behind sentences that show it how to write. */
  prompt?: string | undefined;
  /** Listened for where an order may be given to the assistant. */
  assistantName?: string | undefined;
}

/**
 * A model that knows the name expects "suggests" behind it. Who says that is heard to say so without the name, too, while
 * "explain the" and "explained the" sound the same.
 */
function isGivenAnS(heard: string, again: string, name: string): boolean {
  const [verb, other] = [heard, again].map((text) => text.split(`${name} `)[1]?.split(' ')[0]);
  const given = [`${verb}s`, `${verb}es`, `${verb}s`.replace(/ys$/, 'ies')];
  return other !== undefined && given.includes(other);
}

/** What the speech server hears in a sound. The dictionary only spells what was heard without it. */
export async function hearSpelled(
  ask: (more: Pick<InferenceOptions, 'initialPrompt' | 'withSureness'>) => Promise<unknown>,
  { prompt = '', assistantName }: Names,
): Promise<LocalTranscriptionResult> {
  const [, style = '', dictionary = ''] = /^(.*。\s*)?(.*)$/s.exec(prompt) ?? [];
  if (!dictionary && !assistantName) return parseWhisperResult(await ask({ initialPrompt: style }));
  const [answer, { callsAssistant, isAsLong, joinNames, surenessInPlaceOf, takeSpelling, wordsToHearAgain }] =
    await Promise.all([ask({ initialPrompt: style, withSureness: true }), import('./dictionaryWords.ts')]);
  const heard = parseWhisperResult(answer);
  if (!heard.success) return heard;
  const { text } = heard;
  const first = { text, sureness: surenessOf(answer, text) };
  const written = (words: string) => ({ ...heard, text: joinNames(words, dictionary) });
  const words = wordsToHearAgain(first, dictionary, assistantName);
  if (!words) return written(text);
  const listed = words.split(', ');
  const listensForAssistant = listed.at(-1) === assistantName;
  // Without a full stop the model takes the name for the beginning of the order, and writes the rest alone
  const initialPrompt = style + (listensForAssistant ? `${words}.` : words);
  const secondAnswer = await ask({ initialPrompt, withSureness: true });
  const again = parseWhisperResult(secondAnswer);
  if (!again.success) return written(text);
  // Who only sounds like the assistant must not be taken for it
  const isOther =
    assistantName !== undefined &&
    isNameDoubted(secondAnswer, assistantName, surenessInPlaceOf(assistantName, first));
  const believed = isOther ? listed.filter((word) => word !== assistantName) : listed;
  const spelled = takeSpelling(first, again.text, believed.join(', '));
  // What is longer or shorter has a sentence twice, or not at all
  const isNamed = assistantName !== undefined && again.text.includes(assistantName);
  if (!isNamed || !listensForAssistant || isOther || !isAsLong(text, again.text)) return written(spelled);
  // Whoever knows who was named also hears better whether an order follows, and which. A comma was heard, too.
  const [isOrder, wasOrder] = [again.text, spelled].map((heard) => callsAssistant(heard, assistantName));
  const isSure =
    isOrder === wasOrder ||
    (wasOrder && (spelled.includes(`${assistantName},`) || isGivenAnS(spelled, again.text, assistantName)));
  // The full stop is the prompt's
  const better = again.text.replace(`${assistantName}. `, `${assistantName}, `);
  return written(isSure ? spelled : better);
}
