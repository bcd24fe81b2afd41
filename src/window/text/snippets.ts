import type { Snippet } from '../../shared/bridge/dictionary.ts';
import { literalPattern } from '../../shared/literalPattern.ts';

/** Finds every trigger at once. Its pattern knows more spellings than there are keys, so a match may have no text. */
interface SnippetMatcher {
  readonly pattern: RegExp;
  /** The trigger, and the full stop or comma that was heard behind it. */
  readonly withMark: RegExp;
  readonly replacements: ReadonlyMap<string, string>;
}

/** Where a trigger stands, in the text as it was given. */
export interface SnippetTriggerRange {
  readonly start: number;
  readonly end: number;
}

const BOUNDARY = String.raw`[\p{White_Space}\p{P}\p{S}]`;

// Lower-casing turns "İ" into two characters, and "I" into "i" although Turkish reads it as "ı".
const foldCapitalIDot = (text: string) => text.replaceAll('İ', 'i');
const keyOf = (text: string) => foldCapitalIDot(text).toLowerCase();
const dotlessKeyOf = (text: string) => foldCapitalIDot(text).replaceAll('I', 'ı').toLowerCase();

const patternOf = (key: string) => literalPattern(key).replaceAll('i', '[iİ]').replaceAll('ı', '[ıI]');

function buildMatcher(snippets: readonly Snippet[]): SnippetMatcher | null {
  const usable = snippets
    .map(({ trigger, replacement }) => ({ trigger: trigger.trim().normalize('NFC'), replacement }))
    .filter(({ trigger }) => trigger !== '');
  if (usable.length === 0) return null;
  const replacements = new Map(usable.map(({ trigger, replacement }) => [keyOf(trigger), replacement]));
  for (const { trigger } of usable) {
    const dotless = dotlessKeyOf(trigger);
    if (!replacements.has(dotless)) replacements.set(dotless, replacements.get(keyOf(trigger)) ?? '');
  }
  const longestFirst = [...replacements.keys()].sort((one, other) => other.length - one.length);
  const triggers = longestFirst.map(patternOf).join('|');
  const pattern = new RegExp(`(?<=^|${BOUNDARY})(?:${triggers})(?=$|${BOUNDARY})`, 'giu');
  const withMark = new RegExp(String.raw`(${pattern.source})([.,](?=\s|$))?`, pattern.flags);
  return { pattern, withMark, replacements };
}

/** The settings replace the whole list at every change, so the list itself is the key. */
const matchers = new WeakMap<readonly Snippet[], SnippetMatcher | null>();

function getMatcher(snippets: readonly Snippet[]): SnippetMatcher | null {
  const known = matchers.get(snippets);
  if (known !== undefined) return known;
  const matcher = buildMatcher(snippets);
  matchers.set(snippets, matcher);
  return matcher;
}

const resolveReplacement = ({ replacements }: SnippetMatcher, match: string): string | undefined =>
  replacements.get(keyOf(match)) ?? replacements.get(dotlessKeyOf(match));

/**
 * Whether the mark that was heard behind a trigger would spoil its text: one that ends with a mark of its own, or a block
 * of lines. A full stop also spoils an address at the very end, and what stands there alone; a comma may follow "Ltd.".
 */
function isSpoiltBy(mark: string, replacement: string, before: string, after: string): boolean {
  const text = replacement.trim();
  const isBlock = text.includes('\n');
  if (/[!?…:,;]$/.test(text)) return true;
  if (mark === ',') return isBlock && /^\s*(?:\n|$)/.test(after);
  const isAddress = /^\S*[@/]\S*$/.test(replacement) && after.trim() === '';
  return isBlock || isAddress || text.endsWith('.') || /(?:^|[.!?…]|\n)\s*$/.test(before);
}

/** Puts the saved text in place of every spoken trigger. */
export function expandSnippets(text: string, snippets: readonly Snippet[]): string {
  const matcher = getMatcher(snippets);
  if (!text || !matcher) return text;
  const spoken = text.normalize('NFC');
  return spoken.replace(
    matcher.withMark,
    (match: string, trigger: string, mark: string | undefined, at: number) => {
      const replacement = resolveReplacement(matcher, trigger);
      if (replacement === undefined) return match;
      const [before, after] = [spoken.slice(0, at), spoken.slice(at + match.length)];
      return mark && !isSpoiltBy(mark, replacement, before, after) ? replacement + mark : replacement;
    },
  );
}

/** The places where `expandSnippets` would change the text. */
export function findSnippetTriggerRanges(text: string, snippets: readonly Snippet[]): SnippetTriggerRange[] {
  const matcher = getMatcher(snippets);
  if (!matcher) return [];
  return [...text.matchAll(matcher.pattern)]
    .filter(([match]) => resolveReplacement(matcher, match) !== undefined)
    .map(({ 0: match, index }) => ({ start: index, end: index + match.length }));
}

/** Words that speech and language models are asked to spell as the user does. */
export const getDictionaryHintWords = (settings: {
  readonly customDictionary: readonly string[];
  readonly snippets: readonly Snippet[];
}): string[] => [
  ...settings.customDictionary,
  ...settings.snippets.map(({ trigger }) => trigger).filter(Boolean),
];
