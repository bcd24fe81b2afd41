import { type BackendModule, createInstance } from 'i18next';
import { initReactI18next, useTranslation } from 'react-i18next';
import { ENGLISH, loadLanguage, type Namespace } from '../../locales/index.ts';
import { formatPercent } from '../../shared/home/formats.ts';
import { normalizeUiLanguage } from '../../shared/uiLanguage.ts';

const languageFiles: BackendModule = {
  type: 'backend',
  init: () => undefined,
  read(language, namespace: Namespace, answer) {
    loadLanguage(language).then(
      (texts) => answer(null, texts?.[namespace] ?? {}),
      (error) => answer(error, false),
    );
  },
};

export const startLanguage = normalizeUiLanguage(
  localStorage.getItem('uiLanguage') || navigator.language || navigator.languages[0],
);

/** The window's texts. English is always at hand; another language is loaded when it is chosen. */
export const i18n = createInstance();

/** The first view waits for this, or it would flash in English. */
export const textsLoaded = i18n
  .use(initReactI18next)
  .use(languageFiles)
  .init({
    resources: { en: ENGLISH },
    partialBundledLanguages: true,
    load: 'currentOnly',
    lng: startLanguage,
    fallbackLng: 'en',
    ns: ['translation', 'prompts'],
    defaultNS: 'translation',
    initAsync: false,
    returnNull: false,
    react: { useSuspense: false },
    interpolation: { escapeValue: false },
  });

/** `{{done, percent}}` in a text shows 41 with the percent sign where the language puts it. */
i18n.services.formatter?.add('percent', (value, language) => formatPercent(value / 100, language));

/** The locale for dates, times and numbers. A view that calls this is drawn again when the language changes. */
export function useUiLocale(): string {
  const { i18n: active } = useTranslation(undefined, { i18n });
  return active.resolvedLanguage ?? active.language;
}
