import { ara, deu, eng, fra, ita, jpn, por, porBr, rus, spa, zho } from 'stopword';
import type { UiLanguage } from '../../shared/uiLanguage.ts';

/** Without the country, as in "zh" for "zh-TW". */
type PlainLanguage<Tag> = Tag extends `${infer Language}-${string}` ? Language : Tag;

/** The little words of each language, such as "the" and "with": they tell nothing but which language it is. */
export const STOP_WORDS = {
  en: new Set(eng),
  de: new Set(deu),
  fr: new Set(fra),
  es: new Set(spa),
  pt: new Set([...por, ...porBr]),
  it: new Set(ita),
  ru: new Set(rus),
  ar: new Set(ara),
  ja: new Set(jpn),
  zh: new Set(zho),
} as const satisfies Record<PlainLanguage<UiLanguage>, ReadonlySet<string>>;

export type SpokenLanguage = keyof typeof STOP_WORDS;

/** Half of what people say are little words, so a minute of talk is enough. */
const SAMPLE_CHARS = 4000;
const KANA = /[\p{Script=Hiragana}\p{Script=Katakana}]/gu;
const HAN = /\p{Script=Han}/gu;
const WORD = /[\p{L}\p{M}'’]+/gu;

const count = (text: string, what: RegExp): number => text.match(what)?.length ?? 0;

/** English where nothing tells. */
export function languageOf(text: string): SpokenLanguage {
  const sample = text.slice(0, SAMPLE_CHARS).toLowerCase();
  const [kana, han] = [count(sample, KANA), count(sample, HAN)];
  if (kana + han > count(sample, /\p{L}/gu) / 2) return kana > han / 10 ? 'ja' : 'zh';
  const words = sample.match(WORD) ?? [];
  let best: { language: SpokenLanguage; known: number } = { language: 'en', known: 0 };
  for (const language of Object.keys(STOP_WORDS) as SpokenLanguage[]) {
    const known = words.filter((word) => STOP_WORDS[language].has(word)).length;
    if (known > best.known) best = { language, known };
  }
  return best.language;
}
