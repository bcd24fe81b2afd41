// The texts as a window loads them. The service reads the same files from the disk.
import enPrompts from './en/prompts.json';
import { mergeTexts, type TranslationTree } from './translationTree.ts';

/** What language models are told, in one language. */
export type PromptBundle = typeof enPrompts;

type LanguageTexts = { translation: TranslationTree; prompts: PromptBundle };
export type Namespace = keyof LanguageTexts;

const englishAreas = import.meta.glob<TranslationTree>('./en/translation/*.json', {
  import: 'default',
  eager: true,
});
const otherAreas = import.meta.glob<TranslationTree>(['./*/translation/*.json', '!./en/**'], {
  import: 'default',
});
const otherPrompts = import.meta.glob<Partial<PromptBundle>>(['./*/prompts.json', '!./en/**'], {
  import: 'default',
});

export const ENGLISH: LanguageTexts = {
  translation: mergeTexts(Object.values(englishAreas)),
  prompts: enPrompts,
};

/** Null for a language without texts, which shows English. */
export async function loadLanguage(language: string): Promise<LanguageTexts | null> {
  if (language === 'en') return ENGLISH;
  const own = Object.entries(otherAreas).filter(([file]) => file.startsWith(`./${language}/`));
  if (own.length === 0) return null;
  const [prompts, ...areas] = await Promise.all([
    otherPrompts[`./${language}/prompts.json`]?.(),
    ...own.map(([, load]) => load()),
  ]);
  return { translation: mergeTexts(areas), prompts: { ...enPrompts, ...prompts } };
}
