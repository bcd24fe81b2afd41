import { attempt } from '../../../../shared/attempt.ts';
import { SPOKEN_LANGUAGES } from '../../../../shared/config/languageRegistry.ts';
import { getLanguageLabel } from '../../../text/index.ts';

export interface LanguageOption {
  value: string;
  label: string;
  flag: string;
}

export const LANGUAGE_OPTIONS: readonly LanguageOption[] = SPOKEN_LANGUAGES.map(({ code, label, flag }) => ({
  value: code,
  label,
  flag,
}));

/** All but the choice to detect it. */
export const SPOKEN_LANGUAGE_OPTIONS = LANGUAGE_OPTIONS.filter(({ value }) => value !== 'auto');

/** What a language calls itself. */
export function spokenLanguageName(code: string): string {
  const name = attempt(
    () => new Intl.DisplayNames([code], { type: 'language', fallback: 'none' }).of(code),
    undefined,
  );
  return name ? name.charAt(0).toLocaleUpperCase(code) + name.slice(1) : getLanguageLabel(code);
}
