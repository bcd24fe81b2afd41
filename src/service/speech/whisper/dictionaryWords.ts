// A whisper model that reads the whole dictionary before it listens writes short sentences twice, or others. So it hears the
// sound without it first, and once more with those words alone that it may have misspelled.

import { changedStretches } from '../../../shared/changedStretches.ts';
import { SURE_OF_WORD } from '../../../shared/speech/howHeard.ts';
import {
  DOUBTED,
  isOtherwiseSaid,
  mayCallSomebody,
  mayTellToAdd,
  productOf,
  SURE_OF_NO_NAME,
} from './assistantCall.ts';
import {
  CHARACTERS,
  difference,
  type HeardText,
  isLike,
  lettersOf,
  MAY_BE_HEARD_AS,
  MORE_WORDS,
  nearestTo,
  type Run,
  runsOf,
  SIGNS_BEHIND,
  SURE_SOUND,
  spoken,
  spokenAs,
  termsOf,
  WAS_HEARD_FOR_ALL,
  wordCount,
  wordsOf,
} from './heardWords.ts';
import { MOST_WORDS, spellNames } from './taughtSpelling.ts';

/** The same once the model has heard the name itself, in some of the words or in the place of them all. */
const WAS_HEARD_AS = 0.6;
/** In place of its sureness, for a word that stands as it was taught. */
const SPELLED = Infinity;
const MORE_CHARACTERS = 5;
/** By how many letters the words that were heard for a name may be longer than it. More are another word. */
const MOST_MORE_LETTERS = 5;
/** The model may write the next word without a blank: "Orvane.4 Mac" for "Orvane, format". */
const GLUED = /[.,:;!?][\p{L}\p{N}]\S*/u;

const mostWords = (count: number, words: readonly string[]): number =>
  count + (words.some((word) => CHARACTERS.test(word)) ? MORE_CHARACTERS : MORE_WORDS);

/**
 * What of the dictionary, and whether the assistant's name, the model should read before it hears the sound of this text
 * again. Empty for nothing.
 */
export function wordsToHearAgain(
  { text, sureness, spelled = text }: HeardText,
  dictionary: string,
  assistantName = '',
  known: ReadonlySet<string> = new Set(),
): string {
  const words = wordsOf(text);
  const isNamed = (word: string, at: number) => at > 0 && /^\p{Lu}/u.test(word);
  const isDoubtful = ({ start, count }: Run) =>
    sureness.length !== words.length ||
    sureness
      .slice(start, start + count)
      .some((share, at) => share < SURE_OF_WORD || isNamed(words[start + at] ?? '', start + at));
  const isSpelled = (term: string) =>
    spelled.includes(term) || (!/\p{Lu}/u.test(term) && spelled.toLowerCase().includes(term));
  const allRuns = runsOf(words, MOST_WORDS);
  const runs = allRuns.filter(isDoubtful).map((run) => ({ ...run, ...spokenAs(run.letters) }));
  const mayBeSaid = (term: string) => {
    const [name, most] = [spoken(term), mostWords(wordCount(term), words)];
    // With one letter more or less, "OKR" is "or"
    const other = name.letters.length > SURE_SOUND ? MAY_BE_HEARD_AS : 0;
    return runs.some((run) => run.count <= most && isLike(run, name, other));
  };
  const assistant = spoken(assistantName);
  const mayBeAssistant = ({ start, count, letters }: Run) => {
    const sure = sureness.slice(start, start + count);
    const isDoubted = count <= wordCount(assistantName) + MORE_WORDS && productOf(sure) < DOUBTED;
    const isUnsure = (sure.at(-1) ?? 0) < SURE_OF_NO_NAME;
    return isDoubted || (isUnsure && isLike(spokenAs(letters), assistant, WAS_HEARD_FOR_ALL));
  };
  const mayCall = (run: Run) => mayBeAssistant(run) && mayCallSomebody(words, run);
  const mayBeCalledTo = (name: string) =>
    allRuns.some((run) => run.letters === lettersOf(name) && mayTellToAdd(words, run));
  const others = termsOf(dictionary).filter(
    (term) => term !== assistantName && !known.has(term.toLowerCase()),
  );
  return [...new Set([...others, assistantName])]
    .filter((term) => lettersOf(term) && !isOtherwiseSaid(allRuns, term))
    .filter((term) => !isSpelled(term) || (term === assistantName && mayBeCalledTo(term)))
    .filter((term) => mayBeSaid(term) || (term === assistantName && allRuns.some(mayCall)))
    .join(', ');
}

/** The text as it was heard first, with the words of the dictionary as the second hearing spells them. Nothing is added. */
export function takeSpelling(
  { text, sureness }: HeardText,
  secondText: string,
  dictionary: string,
  known: ReadonlySet<string> = new Set(),
): string {
  const again = spellNames(secondText, dictionary, { known, doubted: new Set() });
  const [words, second] = [wordsOf(text), wordsOf(again)];
  const terms = termsOf(dictionary);
  const isSpelled = words.map(() => false);
  for (const { start, count, text } of runsOf(words, Math.max(1, ...terms.map(wordCount))))
    if (terms.includes(text.replace(SIGNS_BEHIND, ''))) isSpelled.fill(true, start, start + count);
  // A capital makes no other word, unless the user has taught it
  const taught = new Set(dictionary.split(/[\s,]+/));
  const isSame = (word: string, other: string) => {
    const [heard, again] = [word, other].map((text) => text.replace(SIGNS_BEHIND, '')) as [string, string];
    return heard === again || (heard.toLowerCase() === again.toLowerCase() && !taught.has(again));
  };
  for (const { from, to, otherFrom, otherTo } of changedStretches(words, second, isSame).reverse()) {
    const heard = words.slice(from, to);
    const sure = heard.map((_, at) => (isSpelled[from + at] ? SPELLED : (sureness[from + at] ?? 0)));
    for (const term of terms) respell(heard, sure, second.slice(otherFrom, otherTo), term);
    words.splice(from, to - from, ...heard);
  }
  return words.join('');
}

function respell(heard: string[], sure: number[], spelled: readonly string[], term: string): void {
  const letters = lettersOf(term);
  const found = runsOf(spelled, wordCount(term)).find((run) => run.letters.startsWith(letters));
  if (!found) return;
  // "Orvane.com" may have been said, too
  const isGlued = found.text.startsWith(term) && !heard.some((word) => GLUED.test(word));
  const behind = found.text.slice(term.length).replace(GLUED, '');
  // "Grafanapage" for "Grafana page", of which the first hearing has the second word
  const glued = isGlued ? lettersOf(behind) : '';
  const isNext = (word: string, at: number) =>
    at > 0 && isLike(spoken(word), spokenAs(glued), MAY_BE_HEARD_AS);
  const next = glued ? heard.findIndex(isNext) : -1;
  const name = spoken(term);
  const isAll = found.count === spelled.length;
  // What the second hearing has left out beside it must have been said, if the first one was sure of it
  const leavesSureWords = ({ start, count }: Run) =>
    heard.every(
      (_, index) =>
        (index >= start && index < start + count) || index === next || (sure[index] ?? 0) >= SURE_OF_WORD,
    );
  const runs = isAll
    ? runsOf(heard, heard.length).filter(leavesSureWords)
    : runsOf(heard, mostWords(found.count, heard));
  const nearest = nearestTo(
    name,
    runs.filter(
      ({ start, count }) =>
        (next < 0 || start + count <= next) && !sure.slice(start, start + count).includes(SPELLED),
    ),
  );
  if (!nearest || nearest.difference > (isAll ? WAS_HEARD_FOR_ALL : WAS_HEARD_AS)) return;
  const signs = SIGNS_BEHIND.exec(nearest.text)?.[0] ?? '';
  // "Galbraiths" where an "s" was heard before, too
  const isWhole = next < 0 && nearest.letters.endsWith(glued);
  const said = isGlued ? { ...found, text: isWhole ? term + behind : term } : found;
  // A short word may have become the end of the name: "Amla depinat" for "amlodipine at"
  const end = said.start + said.count;
  const withNext = [said.text, ...spelled.slice(end, end + 1)].join('');
  const isNearer = difference(spokenAs(nearest.letters), spoken(withNext)) < nearest.difference;
  const text = (isNearer ? withNext : said.text).replace(SIGNS_BEHIND, '') + signs;
  // The second hearing has lost a word: "Oberlandesgericht" for "Oberland des Gerichthamburg"
  if (nearest.letters.length > lettersOf(text).length + MOST_MORE_LETTERS) return;
  heard.splice(nearest.start, nearest.count, text);
  sure.splice(nearest.start, nearest.count, SPELLED);
}
