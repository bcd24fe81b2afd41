// A dictation is a command only where it speaks to the assistant: "I showed Velmor to a friend" is just text, and so is
// "Velmor, the new colleague, was there". Where that is not sure, the words are written: a command that was written
// costs a word, a dictation that was answered costs the text.
import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { Snippet } from '../../shared/bridge/dictionary.ts';
import { editDistance } from '../../shared/editDistance.ts';
import { latinLetters } from '../../shared/latinLetters.ts';
import { literalPattern } from '../../shared/literalPattern.ts';
import { isSetIn } from '../../shared/reasoning/isSetIn.ts';
import {
  beginsAsOrder,
  goesOnTelling,
  hasBareVerb,
  hasSubject,
  isPlainOrder,
  mayBeOrder,
} from '../../shared/reasoning/orderWords.ts';
import { FILLERS } from '../../shared/reasoning/slips.ts';
import { stemsOf } from '../../shared/reasoning/spokenWords.ts';
import { spokenName } from '../../shared/speech/soundsSame.ts';
import { UNSPACED_LETTER } from '../../shared/unspaced.ts';
import { findSnippetTriggerRanges } from '../text/index.ts';

/** These call somebody who is in the room. "K" is what may be heard of "hey". */
const CALLS = 'hey hei k ok okay yo oye oiga hé ehi ei эй ねぇ ねえ ヘイ 嘿 喂 يا'.split(' ');
/** Many a letter begins with these. */
const GREETINGS = 'hi hello please hallo servus hola salut ciao scusa olá привет слушай 你好'.split(' ');
/** What may be heard of "hey", but only where a sentence begins: "I still have to pay Orvane" is a text. */
const HEARD_OF_HEY = ['he', 'pay', 'play'];

/** These too are said to the assistant, and are no text by themselves: "Good morning, Velmor, write …". */
const OPENINGS = stemsOf(`
  ${[...CALLS, ...GREETINGS].join(' ')}
  good morning afternoon evening there all right and then now next listen excuse me
  guten morgen tag abend bitte und dann jetzt nun hör sag mal zu  bonjour bonsoir et maintenant écoute s’il te plaît vous
  buenos buenas días tardes noches y ahora oye escucha por favor  tá bom boa dia tarde noite e agora ouve
  buongiorno buonasera va bene ora adesso senti per favore  доброе утро добрый день вечер здравствуй теперь и пожалуйста
  goedemorgen goedemiddag en nu alsjeblieft  dzień dobry i teraz proszę  صباح الخير مرحبا الآن من فضلك`);

const WIDE_MARKS = '、，。！？；：（）「」『』';
/** More than a word. */
const UNSPACED_PHRASE = new RegExp(`${UNSPACED_LETTER}{3}`, 'v');
const PAUSE = /[,،、，!！?？:：]["')\]「」『』（）]*$/;
const SENTENCE_END = /[.!?…。！？]["')\]」』）]*$/;
const CALLED_AT_END = new RegExp(
  `([^\\s.!?…。！？][^.!?…。！？]*?)(?:[,،、，]\\s?|\\sيا )${PRODUCT_NAME}(\\s?[.!?؟…。！？]|$)`,
  'g',
);

/** The engine keeps to the letters of the language, so there the name never stands as the user writes it. */
const IN_OTHER_LETTERS = /\p{Script=Cyrillic}/u;

/** Fewer consonants are those of many words. */
const SURE_SOUND = 3;

interface Word {
  raw: string;
  /** In lower case, without punctuation. */
  plain: string;
  start: number;
  end: number;
}

/** What decided, for the log. */
type AddressRule = 'not named' | 'only told of' | 'an order follows' | 'called' | 'nobody else is called so';

interface HeardText {
  text: string;
  agentName: string;
  snippets?: readonly Snippet[];
  /** A name among them is somebody else's, however much it sounds like the assistant's. */
  taughtWords?: readonly string[];
  /** The engine has listened for the name, so another one is somebody else's. */
  isNameSpelledRight?: boolean | undefined;
  /** The code of the spoken one, as "pt", where the engine tells it. */
  language?: string | null | undefined;
}

export interface SpokenOrder {
  /** Without its greeting and the name; all that was said where nothing else would remain. */
  command: string;
  /** What was dictated before it. */
  dictated: string;
  /** The command without that. */
  order: string;
}

const withoutMarks = (text: string) => text.replace(/[\p{P}\s]/gu, '').toLowerCase();

/** Without blanks, the name, the marks and a change of script part the words. */
function wordsAround(name: string, text: string): Word[] {
  const called = literalPattern(name);
  const unspaced = `(?=${UNSPACED_LETTER})(?:${called}|(?:(?!${called})${UNSPACED_LETTER})+)`;
  const word = new RegExp(
    `(?:${unspaced}|[^\\s,${UNSPACED_LETTER}${WIDE_MARKS}]+)(?:[,${WIDE_MARKS}]+["'\\)\\]]?| [,،](?= ))?`,
    'giv',
  );
  return [...text.matchAll(word)].map(({ 0: raw, index }) => ({
    raw,
    plain: withoutMarks(raw),
    start: index,
    end: index + raw.length,
  }));
}

/** A word without its later vowels, which are what speech recognition gets wrong in a name that it does not know. */
const nameSound = (word: string): string =>
  spokenName(latinLetters(word).replace(/^h/, ''))
    .replace(/^[aou]/, 'o')
    .replace(/^[ei]/, 'e')
    .replace(/(?<=.)[aeiou]/g, '')
    .replace(/(.)\1+/g, '$1');

/** "Or vane" has the name's letters, in more words than it. */
type Likeness = 'same' | 'parted' | 'alike' | null;

/**
 * Speech recognition writes a name as it sounds, and parts it into words: "Or vain" for "Orvane". Behind a greeting even
 * its first sound may be another, where else "Irvane" is somebody else.
 */
function compareNames(words: Word[], name: string, isGreeted: boolean): Likeness {
  const wanted = withoutMarks(name);
  if (wanted.length < 2) return null;
  const heard = words.map(({ plain }) => plain).join('');
  if (heard === wanted) return words.length <= name.split(/\s+/).length ? 'same' : 'parted';
  if (wanted.length <= 4) return null;
  const isNear = editDistance(heard, wanted) <= (wanted.length <= 6 ? 1 : 2);
  const [sound, heardSound] = [nameSound(wanted), nameSound(heard)];
  const isAlike = isNear
    ? isGreeted || heardSound[0] === sound[0]
    : sound.length >= SURE_SOUND && heardSound === sound;
  return isAlike ? 'alike' : null;
}

interface Address {
  name: Likeness;
  /** Nobody else is called so. */
  isOwn: boolean;
  /** A word that calls somebody stands before the name. */
  isCalled: boolean;
  isGreeted: boolean;
  beginsSentence: boolean;
  /** The name stands between two commas. */
  isInserted: boolean;
  hasComma: boolean;
  /** What follows the name. */
  rest: string;
  language: string | null;
}

function ruleOf(address: Address): AddressRule {
  const { name, isOwn, isCalled, isGreeted, beginsSentence, isInserted, hasComma, rest, language } = address;
  if (rest === '') return isCalled ? 'called' : 'only told of';
  const isSpokenTo = isCalled || isGreeted || beginsSentence;
  const isOrder =
    hasComma || (isCalled && name === 'same') ? beginsAsOrder(rest) : name === 'same' && isPlainOrder(rest);
  if (isOrder && (isSpokenTo || (isInserted && (isPlainOrder(rest) || /[?？؟]$/.test(rest)))))
    return 'an order follows';
  // "We'll come, Orvane, mention that …" is heard as one sentence
  const isParted = isInserted && hasComma && hasBareVerb(rest, language);
  if (!isCalled && !(isOwn && (isSpokenTo || isParted))) return 'only told of';
  const goesOn = isOwn && !isGreeted ? isSetIn(rest, language) : goesOnTelling(rest);
  const isTold = hasComma ? goesOn : !isOwn || !(hasBareVerb(rest, language) || hasSubject(rest));
  return isTold ? 'only told of' : 'nobody else is called so';
}

/** Its `place` goes from the word that calls the assistant to the pause behind its name. */
function locateAddress({
  text,
  agentName: name,
  snippets = [],
  taughtWords = [],
  isNameSpelledRight = false,
  language = null,
}: HeardText) {
  let rule: AddressRule = 'not named';
  const words = wordsAround(name, text);
  const triggers = findSnippetTriggerRanges(text, snippets);
  const taught = new Set(taughtWords.flatMap((entry) => entry.split(/\s+/)).map(withoutMarks));
  const widest = Math.max(2, name.split(/\s+/).length);
  const isOwn = (plain: string) => name === PRODUCT_NAME && plain === withoutMarks(name);
  const beginsAt = (index: number) => index === 0 || SENTENCE_END.test(words[index - 1]?.raw ?? '');

  for (const [first, word] of words.entries()) {
    const before = words[first - 1];
    const isCalled = before !== undefined && CALLS.includes(before.plain);
    const mayBeHey = HEARD_OF_HEY.includes(before?.plain ?? '') && beginsAt(first - 1);
    // "Vale, Orvane, …": whatever the word is, between pauses it tells nothing. "Install Orvane, …" does
    const isOpened = isOwn(word.plain) && PAUSE.test(word.raw) && !isCalled && beginsAt(first - 1);
    const opens = ({ plain, raw }: Word) =>
      GREETINGS.includes(plain) ||
      (isOpened && PAUSE.test(raw) && !UNSPACED_PHRASE.test(raw) && !goesOnTelling(plain));
    const isGreeted = before !== undefined && (mayBeHey || opens(before));
    const isOrdinary = /^\p{Ll}/u.test(word.raw) && !beginsAt(first);
    for (const last of words.slice(first, first + widest)) {
      const likeness = compareNames(words.slice(first, words.indexOf(last) + 1), name, isCalled || isGreeted);
      // Behind a greeting, nobody else is called by several words that are no name: "Hello or vain"
      const isOther =
        likeness === 'alike' &&
        !IN_OTHER_LETTERS.test(word.raw) &&
        !isCalled &&
        (last === word || !isGreeted);
      if (!likeness || (isNameSpelledRight && isOther)) continue;
      if (likeness === 'alike' && last === word && taught.has(word.plain)) continue;
      // "He will" and "he called", where the assistant is Will or Calle
      if (last === word && isOrdinary && (mayBeHey || (likeness === 'alike' && !isCalled))) continue;
      const isTrigger = triggers.some(({ start, end }) => start <= word.start && last.end <= end);
      if (isTrigger && !isCalled && !isGreeted) continue;
      rule = ruleOf({
        name: likeness,
        isOwn: likeness === 'same' && name === PRODUCT_NAME,
        isCalled,
        isGreeted,
        beginsSentence: beginsAt(first),
        isInserted: before !== undefined && /[,،、，]$/.test(before.raw),
        hasComma: PAUSE.test(last.raw) || (first === 0 && SENTENCE_END.test(last.raw)),
        rest: text.slice(last.end).trim(),
        language,
      });
      if (rule === 'only told of') continue;
      const { start } = isCalled || isGreeted ? before : word;
      return { rule, place: { start, end: last.end } };
    }
  }
  return { rule, place: null };
}

function dictatedIn(before: string, name: string): string {
  const isText = [...stemsOf(before)].some(
    (stem) => ![FILLERS, OPENINGS, stemsOf(name)].some((words) => words.has(stem)),
  );
  if (!isText) return '';
  // The pause before the name is heard as a comma
  return before.trim().replace(/[,;،؛、，；]$/, (mark) => (WIDE_MARKS.includes(mark) ? '。' : '.'));
}

/** "Could you shorten that, Orvane?" gives the same order as with the name in front. */
const withNameInFront = (said: string, order: string, mark: string): string =>
  mayBeOrder(`${order}${mark}`) ? `${PRODUCT_NAME}, ${order}${mark}` : said;

/** Whether somebody speaks to the assistant by its name, and what he tells it to do. */
export function hearOrder(heard: HeardText): { rule: AddressRule; order: SpokenOrder | null } {
  const [said, agentName] = [heard.text.normalize('NFC'), heard.agentName.trim().normalize('NFC')];
  const text = agentName === PRODUCT_NAME ? said.replace(CALLED_AT_END, withNameInFront) : said;
  const { rule, place } = locateAddress({ ...heard, text, agentName });
  if (!place) return { rule, order: null };
  const [before, order] = [text.slice(0, place.start), text.slice(place.end).trim()];
  const command = `${before}${order}`.replace(/\s+/g, ' ').trim() || text;
  return { rule, order: { command, dictated: dictatedIn(before, agentName), order } };
}
