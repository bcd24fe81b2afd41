import { expect, test, vi } from 'vitest';
import { inOwnLanguage } from './inOwnLanguage.ts';

/** Hears each sound in the language that it is asked for, or else in the one that it finds, and is so sure of its words. */
function openEar(found: string, sureness: Record<string, number>) {
  const asked: Array<string | undefined> = [];
  const ask = inOwnLanguage(async ({ language = found, isGuessless }) => {
    asked.push(language);
    const avg_logprob = isGuessless ? sureness[language] : -0.1;
    return { language, segments: language in sureness ? [{ avg_logprob }] : [] };
  });
  return { asked, hear: async () => Object(await ask({})).language };
}

test.each([
  ['what was spoken in his', 'malay', { malay: -1.18, de: -1.4, en: -0.06 }, 'en', 5],
  ['what was spoken in another one', 'spanish', { spanish: -0.2, de: -0.9, en: -0.33 }, 'spanish', 5],
  ['what nobody can understand', 'french', { french: -0.86, de: -0.9, en: -0.29 }, 'french', 5],
  ['his own without another look', 'german', { german: -1.5, en: -0.1 }, 'german', 2],
  ['silence without another look', 'arabic', {}, 'arabic', 2],
])("hears %s among the user's languages", async (_name, found, sureness, heard, questions) => {
  vi.stubEnv('SPOKEN_LANGUAGES', 'de en');
  const { asked, hear } = openEar(found, sureness);
  expect([await hear(), await hear()]).toEqual([heard, heard]);
  expect(asked).toHaveLength(questions);
});
