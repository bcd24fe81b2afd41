import { createInstance } from 'i18next';
import { initReactI18next, useTranslation } from 'react-i18next';
import { TRANSLATION_RESOURCES } from '../../locales/index.ts';
import { normalizeUiLanguage } from '../../shared/uiLanguage.ts';

/** The window's texts. All languages are in memory, so a text is at hand before the first view is drawn. */
export const i18n = createInstance();

void i18n.use(initReactI18next).init({
  resources: TRANSLATION_RESOURCES,
  lng: normalizeUiLanguage(
    localStorage.getItem('uiLanguage') || navigator.language || navigator.languages[0],
  ),
  fallbackLng: 'en',
  ns: ['translation', 'prompts'],
  defaultNS: 'translation',
  initAsync: false,
  returnNull: false,
  interpolation: { escapeValue: false },
});

/** The locale for dates, times and numbers. A view that calls this is drawn again when the language changes. */
export function useUiLocale(): string {
  const { i18n: active } = useTranslation(undefined, { i18n });
  return active.resolvedLanguage ?? active.language;
}
