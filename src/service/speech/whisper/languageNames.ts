import { getBaseLanguageCode, SPOKEN_LANGUAGES } from '../../../shared/config/languageRegistry.ts';

/** Where the model has an English name of its own for a language. It hears nothing in one whose name it does not know. */
const ENGLISH_NAMES: Readonly<Record<string, string>> = {
  bn: 'bengali',
  mi: 'maori',
  my: 'myanmar',
  nn: 'nynorsk',
  tl: 'tagalog',
};

/** What the model calls a language. */
export const englishName = (language: string): string =>
  ENGLISH_NAMES[language] ??
  new Intl.DisplayNames('en', { type: 'language' }).of(language)?.toLowerCase() ??
  '';

let codes: ReadonlyMap<string, string> | undefined;

/** The code of a language that the model has named. */
export function languageCode(name: string): string | null {
  codes ??= new Map(
    SPOKEN_LANGUAGES.flatMap(({ code }) => {
      const base = getBaseLanguageCode(code);
      return base ? [[englishName(base), base]] : [];
    }),
  );
  return codes.get(name) ?? null;
}
