import { createInstance } from 'i18next';
import { TRANSLATIONS_BY_LOCALE } from '../../locales/index.ts';
import type { Translate } from '../../shared/translate.ts';
import { normalizeUiLanguage, type UiLanguage } from '../../shared/uiLanguage.ts';

/** The texts that the service shows itself: titles, menus, dialogs and messages about hotkeys. */
export const i18nMain = createInstance();
void i18nMain.init({
  // All texts are in memory, so the first look-up already finds them.
  initAsync: false,
  resources: Object.fromEntries(
    Object.entries(TRANSLATIONS_BY_LOCALE).map(([language, translation]) => [language, { translation }]),
  ),
  lng: normalizeUiLanguage(process.env.UI_LANGUAGE),
  fallbackLng: 'en',
  interpolation: { escapeValue: false },
  returnEmptyString: false,
  returnNull: false,
});

export const translate: Translate = (key, values) => i18nMain.t(key, values);

/** Answers the language that any tag stands for, and speaks it from the next text on. */
export function changeLanguage(tag: string): UiLanguage {
  const language = normalizeUiLanguage(tag);
  if (language !== i18nMain.language) void i18nMain.changeLanguage(language);
  return language;
}
