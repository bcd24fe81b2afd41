import { GENERIC_LANGUAGE_INSTRUCTION, SPOKEN_LANGUAGES } from '../../shared/config/languageRegistry.ts';

const languages = new Map(SPOKEN_LANGUAGES.map((language) => [language.code, language]));

/** What speech models call a language: "zh" for "zh-TW", and nothing when they are to detect it. */
export const getBaseLanguageCode = (code: string): string | null =>
  code === 'auto' ? null : code.split('-')[0] || null;

/** What language models are told about the language they write in. */
export const getLanguageInstruction = (code: string): string =>
  code && (languages.get(code)?.instruction || GENERIC_LANGUAGE_INSTRUCTION.replace('{{code}}', () => code));

export const getLanguageLabel = (code: string): string => languages.get(code)?.label || code;
