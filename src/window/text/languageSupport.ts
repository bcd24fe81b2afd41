import { GENERIC_LANGUAGE_INSTRUCTION, SPOKEN_LANGUAGES } from '../../shared/config/languageRegistry.ts';

const languages = new Map(SPOKEN_LANGUAGES.map((language) => [language.code, language]));

export { getBaseLanguageCode } from '../../shared/config/languageRegistry.ts';

/** What language models are told about the language they write in. */
export const getLanguageInstruction = (code: string): string =>
  code && (languages.get(code)?.instruction || GENERIC_LANGUAGE_INSTRUCTION.replace('{{code}}', () => code));

export const getLanguageLabel = (code: string): string => languages.get(code)?.label || code;
