import { isAbortError } from '../../../shared/async/abortError.ts';
import { fieldsOf, textOf } from '../../../shared/looseJson.ts';
import { mayBeOrder } from '../../../shared/reasoning/orderWords.ts';
import { SURE_OF_WORD } from '../../../shared/speech/howHeard.ts';
import type { LocalTranscriptionResult } from '../localTranscriptionResult.ts';
import { callsAssistant, mayBeCalled, surenessInPlaceOf, timesHeard } from './assistantCall.ts';
import { takeSpelling, wordsToHearAgain } from './dictionaryWords.ts';
import { isAsLong } from './heardWords.ts';
import { hearOrder } from './hearOrder.ts';
import { languageCode } from './languageNames.ts';
import { spellNames } from './taughtSpelling.ts';
import type { InferenceOptions } from './whisperInference.ts';
import { isNameDoubted, parseWhisperResult, surenessOf, wordsHeard } from './whisperResult.ts';

interface Names {
  /** Words that the recogniser should know, behind sentences that show it how to write. */
  prompt?: string | undefined;
  /** Listened for where an order may be given to the assistant. */
  assistantName?: string | undefined;
  /** What the model knows without being taught. */
  knownWords?: Promise<ReadonlySet<string>> | undefined;
}

/** What the speech server hears in a sound. The dictionary only spells what was heard without it. */
export async function hearSpelled(
  ask: (more: Pick<InferenceOptions, 'initialPrompt' | 'inWholeWindow' | 'withSureness'>) => Promise<unknown>,
  { prompt = '', assistantName, knownWords }: Names,
): Promise<LocalTranscriptionResult> {
  const [, style = '', dictionary = ''] = /^(.*。\s*)?(.*)$/s.exec(prompt) ?? [];
  if (!dictionary && !assistantName) return parseWhisperResult(await ask({ initialPrompt: style }));
  const [answer, known = new Set<string>()] = await Promise.all([
    ask({ initialPrompt: style, withSureness: true }),
    knownWords,
  ]);
  const heard = parseWhisperResult(answer);
  if (!heard.success) return heard;
  const { text } = heard;
  const isGerman = fieldsOf(answer).language === 'german';
  const answers = [answer];
  const doubted = new Set(
    wordsHeard(text, answers).flatMap(([word, sure]) => (sure < SURE_OF_WORD ? [word] : [])),
  );
  // Who only sounds like the assistant is somebody else
  const names = dictionary.split(', ').filter((term) => term !== assistantName);
  const spell = (words: string) => spellNames(words, names.join(', '), { known, doubted, isGerman });
  const first = { text, sureness: surenessOf(answer, text), spelled: spell(text) };
  const written = (words: string, decidedBy: string) => {
    const text = spell(words);
    return {
      ...heard,
      text,
      heard: {
        words: wordsHeard(text, answers),
        language: languageCode(textOf(fieldsOf(answer).language)),
        knowsAssistant: assistantName !== undefined,
        decidedBy: [decidedBy],
      },
    };
  };
  const words = wordsToHearAgain(first, dictionary, assistantName, known);
  const isListed = words.split(', ').at(-1) === assistantName;
  const listensForOrder = assistantName !== undefined && !isListed && mayBeCalled(first, assistantName);
  const listed = [words, listensForOrder ? assistantName : ''].filter(Boolean).join(', ');
  if (!listed) return written(text, 'first hearing');
  const listensForAssistant = isListed || listensForOrder;
  // Without a full stop the model takes the name for the beginning of the order, and writes the rest alone
  const read = listensForAssistant ? `${listed}.` : listed;
  // Small letters without a blank before them end a word for the model: "We usekubectl"
  const initialPrompt = style + read.replace(/^(?=\p{Ll})/u, ' ');
  /** What was heard once is not lost with a server that ends meanwhile. */
  const askAgain: typeof ask = (more) =>
    ask({ ...more, withSureness: true }).catch((failure) =>
      isAbortError(failure) ? Promise.reject(failure) : {},
    );
  const secondAnswer = await askAgain({ initialPrompt });
  const again = parseWhisperResult(secondAnswer);
  if (!again.success) return written(text, 'first hearing: the second failed');
  answers.push(secondAnswer);
  // Who only sounds like the assistant must not be taken for it
  const isOther =
    assistantName !== undefined &&
    timesHeard(assistantName, again.text) > timesHeard(assistantName, text) &&
    isNameDoubted(secondAnswer, assistantName, surenessInPlaceOf(assistantName, first));
  const others = words.split(', ').filter((word) => word !== assistantName);
  const spelled = takeSpelling(first, again.text, isOther ? others.join(', ') : words, known);
  // What is longer or shorter has a sentence twice, or not at all
  const isNamed = assistantName !== undefined && again.text.includes(assistantName);
  if (!isNamed || !listensForAssistant || !isAsLong(text, again.text))
    return written(spelled, 'spelled by the second hearing');
  // The full stop before an order is the prompt's
  const calling = (words: string) =>
    callsAssistant(words, assistantName, mayBeOrder)
      ? words.replace(`${assistantName}. `, () => `${assistantName}, `)
      : words;
  const hearings = { heard: calling(spelled), again: calling(again.text), name: assistantName, isOther };
  const askWith = (order: string, inWholeWindow: boolean) =>
    askAgain({ initialPrompt: style + order, inWholeWindow });
  const order = await hearOrder(hearings, askWith);
  if (order === hearings.heard) return written(order, 'assistant named, no other order heard');
  // The model was shown the order without the dictionary
  return written(
    takeSpelling({ text: order, sureness: [] }, again.text, others.join(', '), known),
    'order behind the name',
  );
}
