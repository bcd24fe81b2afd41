import type { SettingsSearchEntry } from './searchIndex.ts';

export interface SettingsSearchHit {
  entry: SettingsSearchEntry;
  /** Translated. */
  title: string;
}

/** Without case and accents. */
export const foldSearchText = (text: string): string =>
  text.toLocaleLowerCase().normalize('NFKD').replace(/\p{M}/gu, '');

/** Lower is better. */
function scoreTitle(title: string, tokens: readonly string[]): number {
  const phrase = tokens.join(' ');
  if (title.startsWith(phrase)) return 0;
  if (title.includes(phrase)) return 1;
  return tokens.every((token) => title.includes(token)) ? 2 : 3;
}

/** The settings in whose title, description and keywords every word of the query occurs, best first. */
export function searchSettings(
  query: string,
  index: readonly SettingsSearchEntry[],
  t: (key: string) => string,
  limit = 12,
): SettingsSearchHit[] {
  const tokens = foldSearchText(query).split(/\s+/).filter(Boolean);
  if (tokens.length === 0) return [];
  const matches = index.flatMap((entry) => {
    const title = t(entry.title);
    const { description, keywords, covers = [] } = entry;
    const texts = [
      title,
      description && t(description),
      keywords && t(`settingsView.search.keywords.${keywords}`),
    ];
    const text = foldSearchText(texts.join(' '));
    // One by one, or words of several settings would add up to a hit.
    const candidates = [text, ...covers.map((key) => foldSearchText(t(key)))];
    return candidates.some((candidate) => tokens.every((token) => candidate.includes(token)))
      ? { entry, title, score: scoreTitle(foldSearchText(title), tokens) }
      : [];
  });
  const seen = new Set<string>();
  return matches
    .sort((one, other) => one.score - other.score)
    .filter((hit) => !seen.has(hitKey(hit)) && seen.add(hitKey(hit)))
    .slice(0, limit);
}

export const hitKey = ({ entry, title }: SettingsSearchHit): string =>
  `${entry.page}/${entry.anchor}/${title}`;
