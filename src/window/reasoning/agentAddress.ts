// A dictation is a command only where it speaks to the assistant: "I showed Velmor to a friend" is just text.
import type { Snippet } from '../../shared/bridge/dictionary.ts';
import { findSnippetTriggerRanges, getBaseLanguageCode } from '../text/index.ts';

const ENGLISH_CUES = ['hey', 'hi', 'hello', 'ok', 'okay', 'yo', 'please'];
const CUES = new Map([
  ['ar', ['يا']],
  ['de', ['hallo', 'servus']],
  ['es', ['oye', 'hola', 'oiga']],
  ['fr', ['hé', 'salut']],
  ['it', ['ehi', 'ei', 'ciao', 'scusa']],
  ['ja', ['ねぇ', 'ねえ', 'ヘイ']],
  ['pt', ['ei', 'olá']],
  ['ru', ['привет', 'эй', 'слушай']],
  ['zh', ['嘿', '你好', '喂']],
]);

const FULL_WIDTH_MARKS: Readonly<Record<string, string>> = {
  '、': ', ',
  '，': ', ',
  '。': '. ',
  '！': '! ',
  '？': '? ',
  '；': '; ',
  '：': ': ',
  '（': ' (',
  '）': ') ',
  '「': ' "',
  '『': ' "',
  '」': '" ',
  '』': '" ',
};
const FULL_WIDTH_MARK = new RegExp(`[${Object.keys(FULL_WIDTH_MARKS).join('')}]`, 'g');
const CJK = String.raw`[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff]`;
const BEFORE_OTHER_SCRIPT = new RegExp(`${CJK}(?=[A-Za-z0-9])|[A-Za-z0-9](?=${CJK})`, 'g');
const PUNCTUATION = /[.,!?;:'"()،؛؟]/g;
const SENTENCE_END = /[.!?…]["')\]]*$/;

/** A text, and for each of its characters the place in the transcript that it came from. */
interface TracedText {
  text: string;
  origins: number[];
}

interface Word {
  raw: string;
  /** In lower case, without punctuation. */
  plain: string;
  start: number;
  end: number;
}

/** Words from `start` up to `end` speak to the assistant. */
interface AgentAddress {
  start: number;
  end: number;
  words: Word[];
}

type Listen<Answer> = (
  transcript: string,
  agentName: string,
  language?: string,
  snippets?: readonly Snippet[],
) => Answer;

/** What is put before a match comes from its first character, what follows it from its last. */
function replaceTraced(source: TracedText, pattern: RegExp, replace: (match: string) => string): TracedText {
  const origins: number[] = [];
  let copied = 0;
  const text = source.text.replace(pattern, (match: string, index: number) => {
    const replacement = replace(match);
    const shift = Math.max(0, replacement.indexOf(match));
    for (; copied < index; copied++) origins.push(source.origins[copied] ?? 0);
    for (let at = 0; at < replacement.length; at++) {
      origins.push(source.origins[index + Math.min(Math.max(0, at - shift), match.length - 1)] ?? 0);
    }
    copied += match.length;
    return replacement;
  });
  return { text, origins: origins.concat(source.origins.slice(copied)) };
}

/** Chinese and Japanese have no spaces, so the name, the marks and changes of script have to part the words. */
function spaceOut(source: TracedText, name: string): TracedText {
  const literalName = new RegExp(name.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`), 'gi');
  const named = replaceTraced(source, literalName, (match) => ` ${match} `);
  const marked = replaceTraced(named, FULL_WIDTH_MARK, (mark) => FULL_WIDTH_MARKS[mark] ?? mark);
  return replaceTraced(marked, BEFORE_OTHER_SCRIPT, (character) => `${character} `);
}

const wordsOf = ({ text, origins }: TracedText): Word[] =>
  [...text.matchAll(/\S+/g)].map(({ 0: raw, index }) => ({
    raw,
    plain: raw.replace(PUNCTUATION, '').toLowerCase(),
    start: origins[index] ?? 0,
    end: (origins[index + raw.length - 1] ?? 0) + 1,
  }));

function editDistance(one: string, other: string): number {
  let above = Array.from({ length: other.length + 1 }, (_, column) => column);
  for (let row = 0; row < one.length; row++) {
    const current = [row + 1];
    for (let column = 0; column < other.length; column++) {
      const replaced = (above[column] ?? 0) + (one[row] === other[column] ? 0 : 1);
      current.push(Math.min(replaced, (above[column + 1] ?? 0) + 1, (current[column] ?? 0) + 1));
    }
    above = current;
  }
  return above[other.length] ?? 0;
}

/** Speech recognition gets a letter or two of a longer name wrong, and parts it into words. */
function soundsLike(words: Word[], name: string): boolean {
  const wanted = name.toLowerCase().replace(/\s/g, '');
  const heard = words.map(({ plain }) => plain).join('');
  const tolerance = wanted.length <= 4 ? 0 : wanted.length <= 6 ? 1 : 2;
  return Math.abs(heard.length - wanted.length) <= tolerance && editDistance(heard, wanted) <= tolerance;
}

/** What was said, as words, beside the text and the name that they are compared with. */
function hearWords(transcript: string, agentName: string, language: string) {
  const hasSpaces = language !== 'ja' && language !== 'zh';
  const text = hasSpaces ? transcript : transcript.normalize('NFC');
  const name = hasSpaces ? agentName : agentName.normalize('NFC');
  const source = { text, origins: Array.from({ length: text.length }, (_, index) => index) };
  return { text, name, words: wordsOf(hasSpaces ? source : spaceOut(source, name)) };
}

const locateAgentAddress: Listen<AgentAddress | null> = (
  transcript,
  agentName,
  language = '',
  snippets = [],
) => {
  if (agentName.trim().length < 2) return null;
  const base = getBaseLanguageCode(language.trim().toLowerCase()) ?? '';
  const { text, name, words } = hearWords(transcript, agentName.trim(), base);
  const cues = [...ENGLISH_CUES, ...(CUES.get(base) ?? [])];
  const triggers = findSnippetTriggerRanges(text, snippets);
  const widest = Math.max(2, name.split(/\s+/).length);

  for (const [first, word] of words.entries()) {
    const before = words[first - 1];
    const isGreeted = before !== undefined && cues.includes(before.plain);
    if (before && !isGreeted && !SENTENCE_END.test(before.raw)) continue;
    for (const [offset, last] of words.slice(first, first + widest).entries()) {
      const after = first + offset + 1;
      if (!soundsLike(words.slice(first, after), name)) continue;
      if (!isGreeted && triggers.some(({ start, end }) => start <= word.start && last.end <= end)) continue;
      const hasComma = /^[,،]$/.test(words[after]?.raw ?? '');
      return { start: isGreeted ? first - 1 : first, end: hasComma ? after + 1 : after, words };
    }
  }
  return null;
};

export const detectAgentName: Listen<boolean> = (...heard) => locateAgentAddress(...heard) !== null;

/** The command without its greeting and the name; the transcript itself where nothing else would remain. */
export const stripAgentAddress: Listen<string> = (transcript, ...heard) => {
  const address = locateAgentAddress(transcript, ...heard);
  const command = address?.words.toSpliced(address.start, address.end - address.start) ?? [];
  return command.map(({ raw }) => raw).join(' ') || transcript;
};
