import { beginsAsOrder, isPlainOrder, mayBeOrder } from '../../../shared/reasoning/orderWords.ts';
import {
  BEGINS_ANEW,
  type HeardText,
  isLike,
  lettersOf,
  MORE_WORDS,
  nearestTo,
  type Run,
  runsOf,
  spoken,
  spokenAs,
  WAS_HEARD_FOR_ALL,
  wordCount,
  wordsOf,
} from './heardWords.ts';

/** Where only an order behind it would show that the assistant was called. */
const WAS_CALLED = 0.55;
/** What begins like the name may go on with other sounds: "Or they incorrect" for "Orvane, correct". */
const ALIKE_BEGINNING = 2;
/** The model is surer of "then" where that was said, and not the assistant's name: "Or then, write …". */
export const SURE_OF_NO_NAME = 0.9;
/** The words that it makes of a name that it doesn't know may sound like anything: "For they turn this into a list". */
export const DOUBTED = 0.25;
/** What may be heard of "add", alone or with the words behind it: "at a line", "adenapology". */
const LIKE_ADD = /^(?:an?|and|at|et|end|in|ad(?!d(?:s|ed)(?!\p{L}))\p{L}*)(?!\p{L})/iu;

export const productOf = (shares: readonly number[]): number => shares.reduce((all, share) => all * share, 1);

const beginsAt = (words: readonly string[], at: number): boolean =>
  at === 0 || BEGINS_ANEW.test(words[at - 1] ?? '');

/** Whether the assistant's name may stand here: at the beginning, or behind the word that calls it. */
const mayBeCall = (words: readonly string[], { start }: Run): boolean =>
  beginsAt(words, start) || beginsAt(words, start - 1);

const restBehind = (words: readonly string[], { start, count }: Run): string =>
  words.slice(start + count).join('');

export const mayTellToAdd = (words: readonly string[], run: Run): boolean =>
  mayBeCall(words, run) && !beginsAsOrder(run.text) && LIKE_ADD.test(restBehind(words, run));

/** Whether an order may follow these, so that they may have called the assistant: "Or then, write …". */
export function mayCallSomebody(words: readonly string[], run: Run): boolean {
  const begins = BEGINS_ANEW.test(run.text) ? mayBeOrder : beginsAsOrder;
  return (mayBeCall(words, run) && begins(restBehind(words, run))) || mayTellToAdd(words, run);
}

/** Whether the assistant is called here by its own name, and told or asked something. Behind a pause, any words may do that. */
export function callsAssistant(text: string, name: string, beginsBehindPause = beginsAsOrder): boolean {
  const words = wordsOf(text);
  return runsOf(words, wordCount(name)).some((run) => {
    const begins = BEGINS_ANEW.test(run.text) ? beginsBehindPause : isPlainOrder;
    return run.letters === lettersOf(name) && mayBeCall(words, run) && begins(restBehind(words, run));
  });
}

/** The last letter of "Orvane" is silent and lengthens the vowel before it, so who said "or van" didn't say the name. */
export function isOtherwiseSaid(runs: readonly Run[], name: string): boolean {
  const letters = lettersOf(name);
  if (!/[aeiou][^aeiou]e$/.test(letters)) return false;
  const [said, fewest] = [letters.slice(0, -1), wordCount(name)];
  return runs.some((run) => run.count > fewest && run.letters === said);
}

/** Whether words that the model isn't sure of may have called the assistant, though no order was heard behind them. */
export function mayBeCalled({ text, sureness }: HeardText, name: string): boolean {
  const [words, assistant] = [wordsOf(text), spoken(name)];
  const runs = runsOf(words, wordCount(name) + 1);
  const calls = runs.filter((run) => mayBeCall(words, run));
  const beginning = assistant.letters.slice(0, ALIKE_BEGINNING);
  const soundsCalled = ({ letters }: Run) =>
    isLike(spokenAs(letters), assistant, letters.startsWith(beginning) ? WAS_HEARD_FOR_ALL : WAS_CALLED);
  const isDoubted = ({ start, count }: Run) => (sureness[start + count - 1] ?? 0) < SURE_OF_NO_NAME;
  // Most dictations end here, before anything is read for orders
  return (
    calls.some((run) => isDoubted(run) && soundsCalled(run)) &&
    !isOtherwiseSaid(runs, name) &&
    !callsAssistant(text, name) &&
    !calls.some((run) => run.letters !== assistant.letters && beginsAsOrder(restBehind(words, run)))
  );
}

/** How often the model wrote a name, if only in parts: "or Vane". */
export function timesHeard(name: string, text: string): number {
  const runs = runsOf(wordsOf(text), wordCount(name) + MORE_WORDS);
  return new Set(runs.filter(({ letters }) => letters === lettersOf(name)).map(({ start }) => start)).size;
}

/** How sure the model was of what it heard where a name may have been said. */
export function surenessInPlaceOf(name: string, { text, sureness }: HeardText): number {
  const nearest = nearestTo(spoken(name), runsOf(wordsOf(text), wordCount(name) + 1));
  return Math.min(1, ...sureness.slice(nearest?.start, nearest && nearest.start + nearest.count));
}
