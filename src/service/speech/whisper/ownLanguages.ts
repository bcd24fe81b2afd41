import { systemLocale } from '../../../shared/systemLocale.ts';

/** Where the model's name of a language is not the system's. */
const MODEL_NAMES: Readonly<Record<string, string>> = { nb: 'no', fil: 'tl' };

/**
 * Those that the user speaks; before they are known, those of Orvane and of the system. The server takes what it hears for
 * one of them where that is nearly as likely as another language.
 */
export function ownLanguages({ SPOKEN_LANGUAGES, UI_LANGUAGE = '' } = process.env): string {
  const tags = SPOKEN_LANGUAGES ? SPOKEN_LANGUAGES.split(' ') : [UI_LANGUAGE, systemLocale()];
  const names = tags.map((tag) => tag.split('-')[0] ?? '').map((name) => MODEL_NAMES[name] ?? name);
  return [...new Set(names)].filter(Boolean).join(' ');
}

/** Those of the system are a guess, and what is surely heard in another may be the user's, too. */
export const hasSaidLanguages = ({ SPOKEN_LANGUAGES } = process.env): boolean => Boolean(SPOKEN_LANGUAGES);
