import registry from './languageRegistry.json';

/** A language that people dictate in or translate into, in the order the pickers show. */
export interface LanguageRegistryEntry {
  /** "auto", a language, or language and region. */
  readonly code: string;
  readonly label: string;
  readonly flag: string;
  readonly whisper: boolean;
  readonly parakeet: boolean;
  readonly assemblyai: boolean;
  /** How language models are to write it, where there is more than one way. */
  readonly instruction?: string;
}

export const SPOKEN_LANGUAGES: readonly LanguageRegistryEntry[] = registry.languages;

const languageOf = (tag: string): LanguageRegistryEntry | undefined =>
  SPOKEN_LANGUAGES.find(({ code }) => code === tag) ??
  SPOKEN_LANGUAGES.find(({ code }) => code.split('-')[0] === tag.split('-')[0]);

/** The registry's languages for tags such as those of a system. */
export const spokenLanguagesOf = (tags: readonly string[]): string[] => [
  ...new Set(tags.flatMap((tag) => languageOf(tag)?.code ?? [])),
];

/** What speech models call a language: "zh" for "zh-TW", and nothing when they are to detect it. */
export const getBaseLanguageCode = (code: string): string | null =>
  code === 'auto' ? null : code.split('-')[0] || null;
