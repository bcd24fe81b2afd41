// A dictation is a command only where it speaks to the assistant: "I showed Velmor to a friend" is just text, and so is
// "Velmor, the new colleague, was there". Where that is not sure, the words are written: a command that was written
// costs a word, a dictation that was answered costs the text.
import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { Snippet } from '../../shared/bridge/dictionary.ts';
import { editDistance } from '../../shared/editDistance.ts';
import { latinLetters } from '../../shared/latinLetters.ts';
import { literalPattern } from '../../shared/literalPattern.ts';
import {
  beginsAsOrder,
  goesOnTelling,
  hasBareVerb,
  isPlainOrder,
  mayBeNoQuestion,
  mayBeThing,
} from '../../shared/reasoning/orderWords.ts';
import { FILLERS, stemsOf } from '../../shared/reasoning/slips.ts';
import { findSnippetTriggerRanges, getBaseLanguageCode } from '../text/index.ts';

/** These call somebody who is in the room. "K" is what may be heard of "hey". */
const CALLS = 'hey hei k ok okay yo oye oiga hé ehi ei эй ねぇ ねえ ヘイ 嘿 喂 يا'.split(' ');
/** Many a letter begins with these. */
const ENGLISH_GREETINGS = ['hi', 'hello', 'please'];
/** What may be heard of "hey". Within a sentence somebody is paid. */
const HEARD_OF_HEY = ['he', 'pay', 'play'];
const GREETINGS = new Map([
  ['de', ['hallo', 'servus']],
  ['es', ['hola']],
  ['fr', ['salut']],
  ['it', ['ciao', 'scusa']],
  ['pt', ['olá']],
  ['ru', ['привет', 'слушай']],
  ['zh', ['你好']],
]);

/** These too are said to the assistant, and are no text by themselves: "Good morning, Velmor, write …". */
const OPENINGS = stemsOf(`
  ${[...CALLS, ...ENGLISH_GREETINGS, ...[...GREETINGS.values()].flat()].join(' ')}
  good morning afternoon evening there all right and then now next listen excuse me
  guten morgen tag abend bitte und dann jetzt nun hör mal zu  bonjour bonsoir et maintenant écoute s’il te plaît vous
  buenos buenas días tardes noches y ahora oye escucha por favor  bom boa dia tarde noite e agora ouve
  buongiorno buonasera ora adesso senti per favore  доброе утро добрый день вечер здравствуй теперь и пожалуйста
  goedemorgen goedemiddag en nu alsjeblieft  dzień dobry i teraz proszę  صباح الخير مرحبا الآن من فضلك`);

const FULL_WIDTH = '、，。！？；：（）「」『』';
const HALF_WIDTH = ',,.!?;:()""""';
const OPENING_MARK = /[（「『]/g;
const FULL_WIDTH_MARK = new RegExp(`[${FULL_WIDTH}]`, 'g');
const CJK = String.raw`[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff]`;
const BEFORE_OTHER_SCRIPT = new RegExp(`${CJK}(?=[A-Za-z0-9])|[A-Za-z0-9](?=${CJK})`, 'g');
/** Parts two words that no blank parts. No text has it. */
const GAP = '\ue000';
const PUNCTUATION = /[.,!?;:'"()،؛؟]/g;
const MARKED = /[,،!?:]["')\]]*$/;
const SENTENCE_END = /[.!?…]["')\]]*$/;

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

/** Words from `start` up to `end` speak to the assistant. */
interface AgentAddress {
  start: number;
  end: number;
  words: Word[];
  rule: AddressRule;
}

interface HeardText {
  text: string;
  agentName: string;
  language?: string;
  snippets?: readonly Snippet[];
  /** The engine has listened for the name, so another one is somebody else's. */
  isNameSpelledRight?: boolean | undefined;
}

export interface SpokenOrder {
  /** Without its greeting and the name; all that was said where nothing else would remain. */
  command: string;
  /** What was dictated before it. */
  dictated: string;
  /** The command without that. */
  order: string;
}

/** Chinese and Japanese have no spaces, so the name, the marks and changes of script have to part the words. */
const spaceOut = (text: string, name: string): string =>
  text
    .replace(new RegExp(literalPattern(name), 'gi'), `${GAP}$&${GAP}`)
    .replace(OPENING_MARK, `${GAP}$&`)
    .replace(FULL_WIDTH_MARK, `$&${GAP}`)
    .replace(BEFORE_OTHER_SCRIPT, `$&${GAP}`);

function wordsOf(spaced: string): Word[] {
  let gaps = 0;
  return [...spaced.matchAll(/\ue000|[^\s\ue000]+/g)].flatMap(({ 0: part, index }) => {
    if (part === GAP) {
      gaps++;
      return [];
    }
    const raw = part.replace(FULL_WIDTH_MARK, (mark) => HALF_WIDTH.charAt(FULL_WIDTH.indexOf(mark)));
    const [plain, start] = [raw.replace(PUNCTUATION, '').toLowerCase(), index - gaps];
    return { raw, plain, start, end: start + part.length };
  });
}

/** A word without its later vowels, which are what speech recognition gets wrong in a name that it does not know. */
const soundOf = (word: string): string =>
  latinLetters(word)
    .replace(/^h/, '')
    .replace(/^[aou]/, 'o')
    .replace(/^[eiy]/, 'e')
    .replace(/ph|v/g, 'f')
    .replace(/c[kh]?|q/g, 'k')
    .replace(/z/g, 's')
    .replace(/(?<=.)[aeiouy]/g, '')
    .replace(/(.)\1+/g, '$1');

/** The end of the breath before it may be heard as a letter of the name: "For vein". */
const hasOneMore = (heard: string, wanted: string): boolean =>
  heard[1] === wanted[0] && soundOf(heard.slice(1)) === soundOf(wanted);

/** "Or vane" has the name's letters, in more words than it. */
type Likeness = 'same' | 'parted' | 'alike' | null;

/**
 * Speech recognition writes a name as it sounds, and parts it into words: "Or vain" for "Orvane". Behind a greeting even
 * its first sound may be another, where else "Irvane" is somebody else.
 */
function compareNames(words: Word[], name: string, isGreeted: boolean): Likeness {
  const wanted = name.replace(PUNCTUATION, '').toLowerCase().replace(/\s/g, '');
  if (wanted.length < 2) return null;
  const heard = words.map(({ plain }) => plain).join('');
  if (heard === wanted) return words.length <= name.split(/\s+/).length ? 'same' : 'parted';
  if (wanted.length <= 4) return null;
  const tolerance = wanted.length <= 6 ? 1 : 2;
  const isNear =
    Math.abs(heard.length - wanted.length) <= tolerance && editDistance(heard, wanted) <= tolerance;
  const [sound, heardSound] = [soundOf(wanted), soundOf(heard)];
  const isAlike = isNear
    ? isGreeted || heardSound[0] === sound[0]
    : sound.length >= SURE_SOUND && (heardSound === sound || hasOneMore(heard, wanted));
  return isAlike ? 'alike' : null;
}

/** What was said, as words, beside the text and the name that they are compared with. */
function hearWords(transcript: string, agentName: string, language: string) {
  const hasSpaces = language !== 'ja' && language !== 'zh';
  const text = hasSpaces ? transcript : transcript.normalize('NFC');
  const name = hasSpaces ? agentName : agentName.normalize('NFC');
  return { text, name, words: wordsOf(hasSpaces ? text : spaceOut(text, name)) };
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
}

function ruleOf(address: Address): AddressRule {
  const { name, isOwn, isCalled, isGreeted, beginsSentence, isInserted, hasComma, rest } = address;
  if (beginsAsOrder(rest)) {
    const isOpening = beginsSentence || (isInserted && !mayBeNoQuestion(rest));
    const isOrder =
      isCalled || isGreeted
        ? hasComma || !mayBeThing(rest)
        : isOpening && (hasComma || (name === 'same' && isPlainOrder(rest)));
    return isOrder ? 'an order follows' : 'only told of';
  }
  if (isCalled && (rest === '' || (isOwn && hasComma && !isInserted))) return 'called';
  const isNobodyElse = isOwn && (beginsSentence || isGreeted);
  if (hasComma ? goesOnTelling(rest) : !isNobodyElse || !hasBareVerb(rest)) return 'only told of';
  if (isCalled) return 'called';
  return isNobodyElse ? 'nobody else is called so' : 'only told of';
}

function locateAddress({
  text: transcript,
  agentName,
  language = '',
  snippets = [],
  isNameSpelledRight = false,
}: HeardText): AgentAddress | Pick<AgentAddress, 'rule'> {
  let rule: AddressRule = 'not named';
  if (agentName.trim().length < 2) return { rule };
  const base = getBaseLanguageCode(language.trim().toLowerCase()) ?? '';
  const { text, name, words } = hearWords(transcript, agentName.trim(), base);
  const greetings = [...ENGLISH_GREETINGS, ...(GREETINGS.get(base) ?? [])];
  const triggers = findSnippetTriggerRanges(text, snippets);
  const widest = Math.max(2, name.split(/\s+/).length);
  const beginsAt = (index: number) => index === 0 || SENTENCE_END.test(words[index - 1]?.raw ?? '');

  for (const [first, word] of words.entries()) {
    const before = words[first - 1];
    const isCalled = before !== undefined && CALLS.includes(before.plain);
    const mayBeHey = HEARD_OF_HEY.includes(before?.plain ?? '') && beginsAt(first - 1);
    const isGreeted = before !== undefined && (greetings.includes(before.plain) || mayBeHey);
    const isOrdinary = /^\p{Ll}/u.test(word.raw) && !beginsAt(first);
    for (const [offset, last] of words.slice(first, first + widest).entries()) {
      const after = first + offset + 1;
      const likeness = compareNames(words.slice(first, after), name, isCalled || isGreeted);
      // Behind "hey", nobody is called by several words that are no name: "Hey or vain"
      const isOther =
        likeness === 'alike' &&
        !IN_OTHER_LETTERS.test(word.raw) &&
        (last === word || !(isCalled || isGreeted));
      if (!likeness || (isNameSpelledRight && isOther)) continue;
      // "He will" and "he called", where the assistant is Will or Calle
      if (last === word && isOrdinary && (mayBeHey || (likeness === 'alike' && !isCalled))) continue;
      const isTrigger = triggers.some(({ start, end }) => start <= word.start && last.end <= end);
      if (isTrigger && !isCalled && !isGreeted) continue;
      const comma = /^[,،]$/.test(words[after]?.raw ?? '') ? 1 : 0;
      rule = ruleOf({
        name: likeness,
        isOwn: likeness === 'same' && name === PRODUCT_NAME,
        isCalled,
        isGreeted,
        beginsSentence: beginsAt(first),
        isInserted: before?.raw.endsWith(',') === true,
        hasComma: comma === 1 || MARKED.test(last.raw),
        rest: words
          .slice(after + comma)
          .map(({ raw }) => raw)
          .join(' '),
      });
      if (rule === 'only told of') continue;
      return { start: isCalled || isGreeted ? first - 1 : first, end: after + comma, words, rule };
    }
  }
  return { rule };
}

function textBefore({ start, words }: AgentAddress, { text, agentName }: HeardText): string {
  const before = text.slice(0, words[start]?.start).trim();
  const names = stemsOf(agentName);
  const isText = [...stemsOf(before)].some(
    (stem) => ![FILLERS, OPENINGS, names].some((words) => words.has(stem)),
  );
  if (!isText) return '';
  // The pause before the name is heard as a comma
  return before.replace(/[,;،؛]$/, '.').replace(/[、，；]$/, '。');
}

/** Whether somebody speaks to the assistant by its name, and what he tells it to do. */
export function hearOrder(heard: HeardText): { rule: AddressRule; order: SpokenOrder | null } {
  const address = locateAddress(heard);
  if (!('words' in address)) return { ...address, order: null };
  const { start, end, words, rule } = address;
  const spoken = (part: readonly Word[]) => part.map(({ raw }) => raw).join(' ');
  const command = spoken(words.toSpliced(start, end - start)) || heard.text;
  return { rule, order: { command, dictated: textBefore(address, heard), order: spoken(words.slice(end)) } };
}
