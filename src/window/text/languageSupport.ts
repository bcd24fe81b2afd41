import { SPOKEN_LANGUAGES } from '../../shared/config/languageRegistry.ts';

const languages = new Map(SPOKEN_LANGUAGES.map((language) => [language.code, language]));

export { getBaseLanguageCode } from '../../shared/config/languageRegistry.ts';

/** How language models are to spell what they write for somebody who speaks this. */
export const getLanguageInstruction = (code: string): string => languages.get(code)?.instruction ?? '';

export const getLanguageLabel = (code: string): string => languages.get(code)?.label || code;
