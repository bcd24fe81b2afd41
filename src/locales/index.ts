import type { UiLanguage } from '../shared/uiLanguage.ts';
import enPrompts from './en/prompts.json';
import enTranslation from './en/translation.json';

/** The texts of one language; code names a text by its path, as in `tray.quit`. */
export interface TranslationTree {
  readonly [name: string]: string | TranslationTree;
}

/** What language models are told, in one language. */
export type PromptBundle = typeof enPrompts;

/** A language without an entry shows English. */
export const TRANSLATIONS_BY_LOCALE: { readonly [Language in UiLanguage]?: TranslationTree } = {
  en: enTranslation,
};

export const PROMPTS_BY_LOCALE: { readonly [Language in UiLanguage]?: PromptBundle } & { en: PromptBundle } =
  {
    en: enPrompts,
  };

export const TRANSLATION_RESOURCES = Object.fromEntries(
  Object.entries(TRANSLATIONS_BY_LOCALE).map(([language, translation]) => [
    language,
    { translation, prompts: PROMPTS_BY_LOCALE[language as UiLanguage] ?? enPrompts },
  ]),
);
