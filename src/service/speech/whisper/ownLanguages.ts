/** Where the model's name of a language is not the system's. */
const MODEL_NAMES: Readonly<Record<string, string>> = { nb: 'no', fil: 'tl' };

/**
 * Those that the user speaks; before they are known, those of Orvane and of the system. Where the server is unsure what
 * it hears, the likeliest of them counts.
 */
export function ownLanguages({ SPOKEN_LANGUAGES, UI_LANGUAGE = '' } = process.env): string {
  const { locale } = Intl.DateTimeFormat().resolvedOptions();
  const tags = SPOKEN_LANGUAGES?.split(' ') ?? [UI_LANGUAGE, locale];
  const names = tags.map((tag) => tag.split('-')[0] ?? '').map((name) => MODEL_NAMES[name] ?? name);
  return [...new Set(names)].filter(Boolean).join(' ');
}
