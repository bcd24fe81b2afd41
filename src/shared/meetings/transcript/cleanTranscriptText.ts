/** One word of the text: what stands before its first letter or digit, between, and after its last. */
interface Token {
  lead: string;
  core: string;
  trail: string;
  /** The core in small letters, by which words are compared. */
  word: string;
}

const DISFLUENCY = /^(?:u+m+|u+h+|u+h+m+|e+r+m+|e+r+|a+h+|h+m+|m+)$/i;
const SENTENCE_END = /[.?!…]+$/;
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;
const WORD_PARTS = /^([^\p{L}\p{N}]*)(.*?)([^\p{L}\p{N}]*)$/su;
/** Most words are. It is found out many times faster, and a long meeting has a hundred thousand. */
const PLAIN_WORD = /^[a-z]+$/i;
const MAX_PHRASE_WORDS = 4;

/** Doubling these is often grammar or emphasis. */
const KEEP_REPEATED = new Set(
  'that had is do does did very really so no bye ha haha well now yeah yes go knock'.split(' '),
);

function toToken(word: string): Token {
  if (PLAIN_WORD.test(word)) return { lead: '', core: word, trail: '', word: word.toLowerCase() };
  const [, lead = '', core = '', trail = ''] = WORD_PARTS.exec(word) ?? [];
  return { lead, core, trail, word: core.toLowerCase() };
}

const capitalize = (text: string): string => text.replace(/^\p{L}/u, (letter) => letter.toUpperCase());
const endsSentence = (token: Token): boolean => SENTENCE_END.test(token.trail);
const isSoftBreak = (trail: string): boolean => trail === '' || trail === ',';
const isSameWord = (one: Token, other: Token): boolean => one.word !== '' && one.word === other.word;

function dropFillers(tokens: readonly Token[]): Token[] {
  const kept: Token[] = [];
  let opensSentence = false;
  for (const token of tokens) {
    const before = kept.at(-1);
    if (!DISFLUENCY.test(token.core)) {
      kept.push(opensSentence ? { ...token, core: capitalize(token.core) } : token);
      if (token.core) opensSentence = false;
    } else if (!before || endsSentence(before)) {
      opensSentence = true;
    } else if (endsSentence(token)) {
      before.trail = before.trail.replace(/[,;:]+$/, '') + SENTENCE_END.exec(token.trail)?.[0];
    }
  }
  return kept;
}

const stutters = (before: Token, token: Token): boolean =>
  isSameWord(token, before) &&
  token.lead === '' &&
  isSoftBreak(before.trail) &&
  !KEEP_REPEATED.has(token.word) &&
  !/^\p{N}+$/u.test(token.core);

function collapseWords(tokens: readonly Token[]): Token[] {
  const kept: Token[] = [];
  for (const token of tokens) {
    const before = kept.at(-1);
    if (before && stutters(before, token)) {
      const core = /^\p{Lu}/u.test(before.core) ? capitalize(token.core) : token.core;
      kept[kept.length - 1] = { ...token, lead: before.lead, core };
    } else {
      kept.push(token);
    }
  }
  return kept;
}

function repeatsAt(tokens: readonly Token[], start: number, length: number): boolean {
  for (let offset = 0; offset < length; offset++) {
    const first = tokens[start + offset];
    const second = tokens[start + length + offset];
    if (!first || !second || !isSameWord(first, second)) return false;
    if (second.lead || (offset > 0 && first.lead)) return false;
    const unbroken = offset === length - 1 ? isSoftBreak(first.trail) : !first.trail && !second.trail;
    if (!unbroken) return false;
  }
  return true;
}

function findRepeatedPhrase(tokens: readonly Token[]): { start: number; length: number } | null {
  for (let start = 0; start < tokens.length; start++) {
    for (let length = 2; length <= MAX_PHRASE_WORDS; length++) {
      if (repeatsAt(tokens, start, length)) return { start, length };
    }
  }
  return null;
}

function collapsePhrases(tokens: readonly Token[]): Token[] {
  const kept = [...tokens];
  for (let phrase = findRepeatedPhrase(kept); phrase; phrase = findRepeatedPhrase(kept)) {
    const end = phrase.start + phrase.length;
    const lastOfFirst = kept[end - 1];
    const lastOfSecond = kept.splice(end, phrase.length).at(-1);
    if (lastOfFirst && lastOfSecond && endsSentence(lastOfSecond)) {
      kept[end - 1] = { ...lastOfFirst, trail: lastOfSecond.trail };
    }
  }
  return kept;
}

const UNTIDY = /^[,;:]|\s[,.;:?!…]|,\s*[,.?!…]/;

const tidy = (text: string): string =>
  UNTIDY.test(text)
    ? text
        .replace(/\s+([,.;:?!…])/g, '$1')
        .replace(/,(?:\s*,)+/g, ',')
        .replace(/,\s*([.?!…])/g, '$1')
        .replace(/^[\s,;:]+/, '')
    : text;

/** The text without fillers and stutters. It only removes, so what was said keeps its meaning. */
export function cleanTranscriptText(text: string | null | undefined): string {
  const words = (text ?? '').split(/\s+/).filter(Boolean);
  const tokens = collapsePhrases(collapseWords(dropFillers(words.map(toToken))));
  const clean = tidy(tokens.map(({ lead, core, trail }) => lead + core + trail).join(' '));
  return LETTER_OR_DIGIT.test(clean) ? capitalize(clean) : '';
}
