// A whisper model that reads the whole dictionary before it listens writes short sentences twice, or others. So it hears the
// sound without it first, and once more with those words alone that it may have misspelled.

import anyAscii from 'any-ascii';
import { editDistance } from '../../../shared/editDistance.ts';
import { latinLetters } from '../../../shared/latinLetters.ts';
import { literalPattern } from '../../../shared/literalPattern.ts';
import { beginsAsOrder, isPlainOrder, mayBeOrder } from '../../../shared/reasoning/orderWords.ts';
import { sharedInOrder } from '../../../shared/sharedInOrder.ts';
import { SURE_OF_WORD } from '../../../shared/speech/howHeard.ts';
import { spokenName } from '../../../shared/speech/soundsSame.ts';
import { sumOf } from '../../../shared/sumOf.ts';

/** Sounds that are taken for each other become one letter. Vowels are what is most often heard otherwise. */
const ALIKE: readonly (readonly [letters: RegExp, sound: string])[] = [
  [/ph/g, 'f'],
  [/sch|c(?=[eihyz])/g, 's'],
  [/x/g, 'ks'],
  [/[cgq]/g, 'k'],
  [/[jz]/g, 's'],
  [/d/g, 't'],
  [/b/g, 'p'],
  [/[vw]/g, 'f'],
  [/[aeiouyh]/g, ''],
  [/(.)\1+/g, '$1'],
];
/** How much the letters and the sounds of two names may differ, on average, where one may have been heard as the other. */
const MAY_BE_HEARD_AS = 0.34;
/** The same once the model has heard the name itself, in some of the words or in the place of them all. */
const WAS_HEARD_AS = 0.6;
const WAS_HEARD_FOR_ALL = 0.7;
/** Where only an order behind it would show that the assistant was called. */
const WAS_CALLED = 0.55;
/** What begins like the name may go on with other sounds: "Or they incorrect" for "Orvane, correct". */
const ALIKE_BEGINNING = 2;
const SURE_SOUND = 3;
/** The model is surer of "then" where that was said, and not the assistant's name: "Or then, write …". */
const SURE_OF_NO_NAME = 0.9;
/** The words that it makes of a name that it doesn't know may sound like anything: "For they turn this into a list". */
const DOUBTED = 0.25;
/** In place of its sureness, for a word that stands as it was taught. */
const SPELLED = Infinity;
/** How many of its letters may be others in a long name that is the one all the same: "Kettering and Suns". */
const SAME_NAME = 0.1;
/** The same where the model wasn't sure of what it wrote: "Astrofski" for "Ostrowski". */
const DOUBTED_NAME = 0.25;
/** A name may fall into more words than it has, or into a character for each of its syllables. */
const MORE_WORDS = 2;
const MORE_CHARACTERS = 5;
const MOST_WORDS = 6;
/** By how many letters the words that were heard for a name may be longer than it. More are another word. */
const MOST_MORE_LETTERS = 5;
/** A sentence has more letters than two hearings of one sound differ by. */
const SHORT_SENTENCE = 8;

/** What may be heard of "add", alone or with the words behind it: "at a line", "adenapology". */
const LIKE_ADD = /^(?:an?|and|at|et|end|in|ad(?!d(?:s|ed)(?!\p{L}))\p{L}*)(?!\p{L})/iu;

const OTHER_LETTER = /[^\P{L}\p{Script=Latin}\p{Script=Cyrillic}]\p{M}*/gu;
/** Written without blanks, so that each of them counts as a word. */
const CHARACTER = String.raw`[\p{Script=Han}\p{Script=Hiragana}]`;
const CHARACTERS = new RegExp(CHARACTER, 'u');
const BEFORE_WORD = new RegExp(
  String.raw`(?<= )|(?<=${CHARACTER}[^\p{L}\p{N}]*)(?=[\p{L}\p{N}])|(?<=[\p{L}\p{N}])(?=${CHARACTER})`,
  'u',
);
/** Behind one of these, or behind the word that calls it, the assistant's name may stand. */
const BEGINS_ANEW = /[.,!?;:…、。，！？،؟]["')\]]*\s*$/;
/** Nothing but a hyphen or the full stop of an initial stands between the parts of a name: "O. K. R.", not "Anna, Lena". */
const GOES_ON = /[\p{L}\p{M}\p{N}][-'’]*\s*$|^\p{L}\.\s*$/u;
/** The model may write the next word without a blank: "Orvane.4 Mac" for "Orvane, format". */
const GLUED = /[.,:;!?][\p{L}\p{N}]\S*/u;
/** Not so "e.g." and "i. e." */
const OPENS_SENTENCE = /(?:^|(?<!\.\s?\p{L})[.!?…]["')\]]*\s|\n)\s*["'([]*$/u;
const SIGNS_BEHIND = /[^\p{L}\p{M}\p{N}]*$/u;

/** The words of a text, each with the signs and the blank behind it. */
const wordsOf = (text: string): string[] => text.split(BEFORE_WORD);

/** Names are compared by their sound, in whatever script they were heard. */
const lettersOf = (text: string): string =>
  latinLetters(text.replace(OTHER_LETTER, anyAscii)).replace(/[^a-z0-9]/g, '');

const soundOf = (letters: string): string =>
  ALIKE.reduce((sound, [pattern, letter]) => sound.replace(pattern, letter), letters);

/** How many letters of a spoken name are others. Another last one makes another word of it: "the Hofmanns". */
function misheardShare(heard: string, name: string): number {
  if (heard === name) return 0;
  return heard.at(-1) === name.at(-1) ? editDistance(heard, name) / name.length : 1;
}

interface Spoken {
  letters: string;
  sound: string;
}

const spokenAs = (letters: string): Spoken => ({ letters, sound: soundOf(letters) });
const spoken = (text: string): Spoken => spokenAs(lettersOf(text));

/** Of their letters and their sounds together: 0 for the same name, 1 for another. */
function difference(one: Spoken, other: Spoken, most = 1): number {
  const longer = (key: keyof Spoken) => Math.max(one[key].length, other[key].length, 1);
  // One or two consonants are in every sentence.
  const keys: (keyof Spoken)[] =
    Math.min(one.sound.length, other.sound.length) < SURE_SOUND ? ['letters'] : ['letters', 'sound'];
  const average = (share: (key: keyof Spoken) => number) => sumOf(keys, share) / keys.length;
  // Most pairs differ in length alone, which is found out much sooner.
  const least = average((key) => Math.abs(one[key].length - other[key].length) / longer(key));
  return least > most ? 1 : average((key) => editDistance(one[key], other[key]) / longer(key));
}

const isLike = (one: Spoken, other: Spoken, most: number): boolean => difference(one, other, most) <= most;

const productOf = (shares: readonly number[]): number => shares.reduce((all, share) => all * share, 1);

interface Run {
  start: number;
  count: number;
  text: string;
  letters: string;
}

/** The words one by one, and up to `most` of them together. A sign that stands alone begins none: "& Co". */
function runsOf(words: readonly string[], most: number): Run[] {
  const letters = words.map(lettersOf);
  return words.flatMap((_, start) =>
    Array.from({ length: letters[start] ? Math.min(most, words.length - start) : 0 }, (_, more) => {
      const count = more + 1;
      const joined = (parts: readonly string[]) => parts.slice(start, start + count).join('');
      return { start, count, text: joined(words), letters: joined(letters) };
    }),
  );
}

/** Which of these is most like a name, and how much it differs. */
const nearestTo = (name: Spoken, runs: readonly Run[]): (Run & { difference: number }) | undefined =>
  runs
    .map((run) => ({ ...run, difference: difference(spokenAs(run.letters), name) }))
    .sort((one, other) => one.difference - other.difference)[0];

/** Whether two hearings of one sound have about as much text. */
export const isAsLong = (text: string, other: string): boolean =>
  Math.abs(lettersOf(text).length - lettersOf(other).length) < SHORT_SENTENCE;

const termsOf = (prompt: string): string[] => prompt.split(/,\s*|(?<=。)\s*/).filter(Boolean);
const wordCount = (text: string): number => wordsOf(text).length;
const mostWords = (count: number, words: readonly string[]): number =>
  count + (words.some((word) => CHARACTERS.test(word)) ? MORE_CHARACTERS : MORE_WORDS);

const beginsAt = (words: readonly string[], at: number): boolean =>
  at === 0 || BEGINS_ANEW.test(words[at - 1] ?? '');

/** Whether the assistant's name may stand here: at the beginning, or behind the word that calls it. */
const mayBeCall = (words: readonly string[], { start }: Run): boolean =>
  beginsAt(words, start) || beginsAt(words, start - 1);

const restBehind = (words: readonly string[], { start, count }: Run): string =>
  words.slice(start + count).join('');

const mayTellToAdd = (words: readonly string[], run: Run): boolean =>
  mayBeCall(words, run) && !beginsAsOrder(run.text) && LIKE_ADD.test(restBehind(words, run));

/** Whether an order may follow these, so that they may have called the assistant: "Or then, write …". */
function mayCallSomebody(words: readonly string[], run: Run): boolean {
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
function isOtherwiseSaid(runs: readonly Run[], name: string): boolean {
  const letters = lettersOf(name);
  if (!/[aeiou][^aeiou]e$/.test(letters)) return false;
  const [said, fewest] = [letters.slice(0, -1), wordCount(name)];
  return runs.some((run) => run.count > fewest && run.letters === said);
}

export interface HeardText {
  text: string;
  /** From 0 to 1, how sure the model was of each of its words. Empty where that is not known. */
  sureness: readonly number[];
  /** With the names that were spelled without another hearing. */
  spelled?: string;
}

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

/** The text as it was heard first, with the words of the dictionary as the second hearing spells them. Nothing is added. */
export function takeSpelling({ text, sureness }: HeardText, secondText: string, dictionary: string): string {
  const [words, second] = [wordsOf(text), wordsOf(secondText)];
  const terms = termsOf(dictionary);
  const isSpelled = words.map(() => false);
  for (const { start, count, text } of runsOf(words, Math.max(1, ...terms.map(wordCount))))
    if (terms.includes(text.replace(SIGNS_BEHIND, ''))) isSpelled.fill(true, start, start + count);
  // A capital makes no other word, unless the user has taught it
  const taught = new Set(dictionary.split(/[\s,]+/));
  const isSame = (word: string, other: string) =>
    word === other || (word.toLowerCase() === other.toLowerCase() && !taught.has(other));
  for (const { from, to, otherFrom, otherTo } of changedStretches(words, second, isSame).reverse()) {
    const heard = words.slice(from, to);
    const sure = heard.map((_, at) => (isSpelled[from + at] ? SPELLED : (sureness[from + at] ?? 0)));
    for (const term of terms) respell(heard, sure, second.slice(otherFrom, otherTo), term);
    words.splice(from, to - from, ...heard);
  }
  for (const term of terms) if (!CHARACTERS.test(term) || secondText.includes(term)) joinParts(words, term);
  return words.join('');
}

const areParts = (words: readonly string[], { start, count }: Run): boolean =>
  words.slice(start, start + count - 1).every((word) => GOES_ON.test(word));

/** Both hearings may have the name's letters, in more words than it has: "Taka Hashi". Many characters sound the same. */
function joinParts(words: string[], term: string): void {
  const [letters, most] = [lettersOf(term), wordCount(term)];
  const fewest = CHARACTERS.test(term) ? 1 : most;
  const find = () =>
    runsOf(words, most + MORE_WORDS).find(
      (run) => run.count > fewest && run.letters === letters && areParts(words, run),
    );
  for (let parts = find(); parts; parts = find())
    words.splice(parts.start, parts.count, term + (SIGNS_BEHIND.exec(parts.text)?.[0] ?? ''));
}

/**
 * The text with the taught spelling where a name was heard that sounds the same, however sure the model was of its own:
 * "Branigan", "Key Cloak". Ordinary words are what they are, unless each has a capital.
 */
export function spellNames(
  text: string,
  dictionary: string,
  { known, doubted }: { known: ReadonlySet<string>; doubted: ReadonlySet<string> },
): string {
  const words = wordsOf(text);
  const plain = words.map((word) => word.replace(SIGNS_BEHIND, ''));
  const terms = termsOf(dictionary).map((term) => ({
    term,
    most: wordCount(term) + MORE_WORDS,
    name: spokenName(lettersOf(term)),
  }));
  const heard = runsOf(words, MOST_WORDS).flatMap((run) => {
    const parts = plain.slice(run.start, run.start + run.count);
    const isName = parts.some((word) => !known.has(word.toLowerCase()));
    const hasCapitals = parts.every((word) => /^\p{Lu}/u.test(word));
    if (!(isName || hasCapitals) || !areParts(words, run)) return [];
    const limit = parts.every((word) => doubted.has(word)) ? DOUBTED_NAME : SAME_NAME;
    const name = spokenName(run.letters);
    return terms
      .filter(({ most }) => run.count <= most && (isName || run.count > most - MORE_WORDS))
      .map((term) => ({ ...run, term: term.term, share: misheardShare(name, term.name) }))
      .filter(({ share }) => share <= limit);
  });
  const isTaken = words.map(() => false);
  for (const { start, count, text, term } of heard.sort(
    (one, other) => one.share - other.share || other.count - one.count,
  )) {
    if (isTaken.slice(start, start + count).includes(true)) continue;
    isTaken.fill(true, start, start + count);
    if (text.startsWith(term) || text.toLowerCase().startsWith(term)) continue;
    words.fill('', start, start + count);
    words[start] = term + (SIGNS_BEHIND.exec(text)?.[0] ?? '');
  }
  return words.join('');
}

/** The text with small letters where the user has taught them: not "has Tachycardia", but at the beginning of a sentence. */
export function setCapitals(
  text: string,
  dictionary: string,
  known: ReadonlySet<string> = new Set(),
): string {
  const lowered = text.toLowerCase();
  // The longest first: "project" is no part of a taught "Project Falcon"
  const said = termsOf(dictionary)
    .filter((term) => lowered.includes(term.toLowerCase()) && !known.has(term))
    .sort((one, other) => other.length - one.length);
  if (said.length === 0) return text;
  const taught = new Map(said.map((term) => [term.toLowerCase(), term]));
  const words = said.map(literalPattern).join('|');
  const whole = new RegExp(`(?<![\\p{L}\\p{M}\\p{N}])(?:${words})(?![\\p{L}\\p{M}\\p{N}])`, 'giu');
  return text.replace(whole, (heard, at: number) => {
    const term = taught.get(heard.toLowerCase());
    const isSmall = term !== undefined && /^\p{Ll}/u.test(term) && term === term.toLowerCase();
    if (!isSmall || heard === heard.toUpperCase()) return heard; // "API"
    return OPENS_SENTENCE.test(text.slice(0, at)) ? term.charAt(0).toUpperCase() + term.slice(1) : term;
  });
}

function respell(heard: string[], sure: number[], spelled: readonly string[], term: string): void {
  const found = findTerm(spelled, term);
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

/** Where the second hearing has the term, if only in parts or nearly: "Taka Hashi". */
function findTerm(spelled: readonly string[], term: string): Run | undefined {
  const letters = lettersOf(term);
  const most = wordCount(term);
  const exact = runsOf(spelled, most).find((run) => run.letters.startsWith(letters));
  if (exact) return exact;
  const near = runsOf(spelled, most + MORE_WORDS).find(
    (run) => editDistance(run.letters, letters) <= SAME_NAME * letters.length,
  );
  return near && { ...near, text: term + (SIGNS_BEHIND.exec(near.text)?.[0] ?? '') };
}

interface Stretch {
  from: number;
  to: number;
  otherFrom: number;
  otherTo: number;
}

/** Where two texts differ, between the words that they share in one order. */
function changedStretches(
  words: readonly string[],
  others: readonly string[],
  isSameWord: (word: string, other: string) => boolean,
): Stretch[] {
  const plain = (word = '') => word.replace(SIGNS_BEHIND, '');
  const isSame = (row: number, column: number) => isSameWord(plain(words[row]), plain(others[column]));
  const stretches: Stretch[] = [];
  const end = [words.length, others.length] as const;
  let [from, otherFrom] = [0, 0];
  for (const [to, otherTo] of [...sharedInOrder(...end, isSame), end]) {
    if (to > from || otherTo > otherFrom) stretches.push({ from, to, otherFrom, otherTo });
    [from, otherFrom] = [to + 1, otherTo + 1];
  }
  return stretches;
}
