import { isAbortError } from '../../../shared/async/abortError.ts';
import { fieldsOf, textOf } from '../../../shared/looseJson.ts';
import type { LocalTranscriptionResult } from '../localTranscriptionResult.ts';
import { languageCode } from './languageNames.ts';
import { namesToHearAgain, spellNames, takeNames } from './taughtNames.ts';
import type { InferenceOptions } from './whisperInference.ts';
import { parseWhisperResult, surenessOfAll, surenessOfWords, wordsHeard } from './whisperResult.ts';

interface Names {
  /** Sentences that show the recogniser how to write. */
  style?: string | undefined;
  taughtWords?: readonly string[] | undefined;
  /** Listened for where an order may be given to the assistant. */
  assistantName?: string | undefined;
  /** What the model knows without being taught. */
  knownWords?: Promise<ReadonlySet<string>> | undefined;
}

/** What the speech server hears in a sound. The dictionary only spells what was heard without it. */
export async function hearSpelled(
  ask: (more: Pick<InferenceOptions, 'initialPrompt' | 'withSureness'>) => Promise<unknown>,
  { style = '', taughtWords = [], assistantName, knownWords }: Names,
): Promise<LocalTranscriptionResult> {
  if (taughtWords.length === 0 && !assistantName)
    return parseWhisperResult(await ask({ initialPrompt: style }));
  const [answer, known = new Set<string>()] = await Promise.all([
    ask({ initialPrompt: style, withSureness: true }),
    knownWords,
  ]);
  const language = textOf(fieldsOf(answer).language);
  // Who only sounds like the assistant is somebody else
  const names = taughtWords.filter((name) => name !== assistantName);
  const taught = { names, assistantName, known, isGerman: language === 'german' };
  const hearingOf = (answer: unknown, text: string) => ({
    text: spellNames(text, taught),
    sureness: surenessOfWords(answer),
    surenessOfAll: surenessOfAll(answer),
  });

  const heard = parseWhisperResult(answer);
  if (!heard.success) return heard;
  const first = hearingOf(answer, heard.text);
  const written = (text: string, decidedBy: string, again: Iterable<readonly [string, number]> = []) => ({
    ...heard,
    text,
    heard: {
      words: wordsHeard(text, new Map([...again, ...first.sureness])),
      language: languageCode(language),
      knowsAssistant: assistantName !== undefined,
      decidedBy: [decidedBy],
    },
  });
  const listed = namesToHearAgain(first, taught);
  if (listed.length === 0) return written(first.text, 'first hearing');
  const isCalled = listed.at(-1) === assistantName;
  const others = listed.filter((name) => name !== assistantName).join(', ');
  // An order that it is shown has the model hear what the assistant is told, too
  const shown = [others, isCalled ? `${assistantName}, add this.` : ''].filter(Boolean).join('. ');
  /** What was heard once is not lost with a server that ends meanwhile. Without the blank, the first name is the end of a word. */
  const secondAnswer = await ask({ initialPrompt: `${style} ${shown}`, withSureness: true }).catch(
    (failure) => (isAbortError(failure) ? Promise.reject(failure) : {}),
  );
  const again = parseWhisperResult(secondAnswer);
  if (!again.success) return written(first.text, 'first hearing: the second failed');
  const second = hearingOf(secondAnswer, again.text);
  const text = takeNames(first, second, {
    names: listed.filter((name) => name !== assistantName),
    assistantName,
  });
  const decidedBy =
    text === first.text ? 'first hearing: the second was no surer of a name' : 'names of the second hearing';
  return written(text, decidedBy, second.sureness);
}
