import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { attempt } from '../../../../shared/attempt.ts';
import { SPOKEN_LANGUAGES } from '../../../../shared/config/languageRegistry.ts';
import { startSentence } from '../../../../shared/home/index.ts';
import { getLanguageLabel } from '../../../text/index.ts';

export interface LanguageOption {
  value: string;
  label: string;
}

export const DETECT_LANGUAGE = 'auto';

/** The two kinds of Chinese differ in their script, which the names of their regions would not say. */
const SCRIPTS: Readonly<Record<string, string>> = { 'zh-CN': 'zh-Hans', 'zh-TW': 'zh-Hant' };

/** Without a second language, what the language calls itself. */
export function spokenLanguageName(code: string, inLanguage = code): string {
  const name = attempt(
    () =>
      new Intl.DisplayNames([inLanguage], { type: 'language', fallback: 'none' }).of(SCRIPTS[code] ?? code),
    undefined,
  );
  return name ? startSentence(name, inLanguage) : getLanguageLabel(code);
}

/** The registry has them in English, and in that alphabet's order. */
function spokenLanguagesIn(language: string): LanguageOption[] {
  const spoken = SPOKEN_LANGUAGES.filter(({ code }) => code !== DETECT_LANGUAGE);
  if (language === 'en') return spoken.map(({ code, label }) => ({ value: code, label }));
  return spoken
    .map(({ code }) => ({ value: code, label: spokenLanguageName(code, language) }))
    .sort((one, other) => one.label.localeCompare(other.label, language));
}

/** The choice to detect it, then every spoken language, as the interface's language calls them. */
export function useLanguageOptions(): readonly LanguageOption[] {
  const { t, i18n } = useTranslation();
  return useMemo(
    () => [
      { value: DETECT_LANGUAGE, label: t('languageSelector.autoDetect') },
      ...spokenLanguagesIn(i18n.language),
    ],
    [t, i18n.language],
  );
}
