import { type BackendModule, createInstance, type FormatterModule } from 'i18next';
import { initReactI18next, useTranslation } from 'react-i18next';
import { ENGLISH, loadLanguage, type Namespace } from '../../locales/index.ts';
import { formatCount, formatPercent } from '../../shared/home/formats.ts';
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

const nothing = () => undefined;

/** Numbers and percentages as the language writes them: `{{count}}`, and `{{done, percent}}` for 41 of 100. */
const valueFormatter: FormatterModule = {
  ...{ type: 'formatter', init: nothing, add: nothing, addCached: nothing },
  format(value, format, language, options) {
    if (format === 'percent') return formatPercent(value / 100, language);
    const isCount = options?.interpolationkey === 'count' && typeof value === 'number';
    return isCount ? formatCount(value, language) : value;
  },
};

/** The first view waits for this, or it would flash in English. */
export const textsLoaded = i18n
  .use(initReactI18next)
  .use(languageFiles)
  .use(valueFormatter)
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
    interpolation: { escapeValue: false, alwaysFormat: true },
  });

/** The locale for dates, times and numbers. A view that calls this is drawn again when the language changes. */
export function useUiLocale(): string {
  const { i18n: active } = useTranslation(undefined, { i18n });
  return active.resolvedLanguage ?? active.language;
}
