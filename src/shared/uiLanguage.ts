export const SUPPORTED_UI_LANGUAGES = [
  'en',
  'ar',
  'es',
  'fr',
  'de',
  'pt',
  'it',
  'ru',
  'ja',
  'zh-CN',
  'zh-TW',
] as const;

export type UiLanguage = (typeof SUPPORTED_UI_LANGUAGES)[number];

const TRADITIONAL_CHINESE = new Set(['hant', 'tw', 'hk', 'mo']);

/** Turns any language tag into an interface language; one that there is no interface for becomes English. */
export function normalizeUiLanguage(tag?: string | null): UiLanguage {
  const parts = (tag ?? '').trim().toLowerCase().replaceAll('_', '-').split('-');
  const known = (code: string) => SUPPORTED_UI_LANGUAGES.find((language) => language.toLowerCase() === code);
  const exact = known(parts.join('-'));
  if (exact) return exact;
  if (parts[0] === 'zh') return parts.some((part) => TRADITIONAL_CHINESE.has(part)) ? 'zh-TW' : 'zh-CN';
  return known(parts[0] ?? '') ?? 'en';
}
