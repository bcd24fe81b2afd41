import { matchWords } from './noteSearchQuery.ts';

/** How near the notes must come to what was typed. */
export interface SearchTier {
  /** In the language of the full-text index. */
  match: string;
  isOfTitle?: boolean;
}

const SHORTEST_PART = 3;
const ARTICLE = /^(?:[وفبك]?ال|لل)(?=.{3})/;

const inTitle = (match: string): SearchTier => ({ match: `title : (${match})`, isOfTitle: true });

/** Titles come first, then the words as they are, then what begins with them. */
export function firstTiers(words: readonly string[], hasTitle: boolean): SearchTier[] {
  const matches = [words.map((word) => `"${word}"`).join(' '), matchWords(words)];
  return [...(hasTitle ? matches.map(inTitle) : []), ...matches.map((match) => ({ match }))];
}

/** Languages join words: an article, a preposition or another noun may stand before the one that is looked for. */
export function partsTier(
  words: readonly string[],
  holding: (part: string) => readonly string[],
): SearchTier {
  const alternatives = words.map((word) => {
    const bare = word.replace(ARTICLE, '');
    const parts = bare.length < SHORTEST_PART ? [] : holding(bare);
    return `(${[`"${word}"*`, ...(bare === word ? [] : [`"${bare}"*`]), ...parts.map((part) => `"${part}"`)].join(' OR ')})`;
  });
  return { match: alternatives.join(' AND ') };
}
