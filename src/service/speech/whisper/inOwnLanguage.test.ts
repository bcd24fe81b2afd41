/*
 * Wraps made-up recognisers in inOwnLanguage and checks which language, or which text, comes out
 * for a user with given languages. Sureness is the avg_logprob of a segment, where a number nearer
 * to 0 is surer. The languages come from SPOKEN_LANGUAGES and UI_LANGUAGE, which are stubbed
 * before the module is imported. Because the module remembers what was surely heard, openEar loads
 * it afresh, hears the sound through one wrapper and keeps a list of the languages that were asked
 * for.
 */
import { expect, test, vi } from 'vitest';

/**
 * One text that loops, one that is a remark and one plain sentence. A language without an entry
 * answers with its own name as the text.
 */
const TEXTS: Readonly<Record<string, string>> = {
  japanese: '「わわわわわわわわわわわわ',
  italian: '(speaking in foreign language)',
  german: 'Mein Auto kostet 20000 Euro.',
};

/** Hears each sound in the language that it is asked for, or else in the one that it finds, and is so sure of its words. */
async function openEar(found: string, sureness: Record<string, number>) {
  vi.resetModules(); // which languages were surely heard
  const { inOwnLanguage } = await import('./inOwnLanguage.ts');
  const asked: Array<string | undefined> = [];
  const ask = inOwnLanguage(async ({ language = found, isGuessless }) => {
    asked.push(language);
    // Unless English was found, a question without isGuessless looks sure at -0.1 whatever the
    // language. The row's own number, such as -1.18 for Malay, shows only with isGuessless.
    const avg_logprob = isGuessless || found === 'english' ? sureness[language] : -0.1;
    // A language that the row doesn't list has no segments, and so nothing to be sure of.
    return {
      language,
      text: TEXTS[language] ?? language,
      segments: language in sureness ? [{ avg_logprob }] : [],
    };
  });
  // Asks without a language, so that the found one is used. Object() lets an answer of undefined
  // or null be read, too.
  return { asked, hear: async () => Object(await ask({})).language };
}

// The last number counts the questions of two hearings together: 2 is one for each, and an odd
// number means that the two did not ask equally often.
test.each([
  ['no loop and no remark', 'english', { english: -0.9, japanese: -0.1, italian: -0.1 }, 'english', 4],
  ['what was spoken in his', 'malay', { malay: -1.18, german: -1.4, english: -0.06 }, 'english', 5],
  [
    'what was spoken in another one',
    'spanish',
    { spanish: -0.2, german: -0.9, english: -0.33 },
    'spanish',
    5,
  ],
  ['what nobody can understand', 'french', { french: -0.86, german: -0.9, english: -0.29 }, 'french', 5],
  ['his own without another look', 'german', { german: -1.5, english: -0.1 }, 'german', 2],
  ['his German for a doubtful English', 'english', { english: -0.36, german: -0.16 }, 'german', 3],
  ['English that is as sure as German', 'english', { english: -0.36, german: -0.3 }, 'english', 3],
  ['sure English without another look', 'english', { english: -0.2, german: -0.01 }, 'english', 2],
  ['silence without another look', 'arabic', {}, 'arabic', 2],
])("hears %s among the user's languages", async (_name, found, sureness, heard, questions) => {
  vi.stubEnv('SPOKEN_LANGUAGES', 'japanese' in sureness ? 'en ja it' : '');
  vi.stubEnv('UI_LANGUAGE', 'de');
  const { asked, hear } = await openEar(found, sureness);
  // The second hearing starts only once the first has ended, so it can build on what that one has
  // left in the module.
  expect([await hear(), await hear()]).toEqual([heard, heard]);
  expect(asked).toHaveLength(questions);
});

// Neither Japanese nor Spanish is among his languages here, so even a Spanish at -0.1 gives way to
// an English at -0.8. Where neither German nor English has any segments, no language comes out.
test.each([
  ['japanese', { german: -0.9, english: -1.4 }, 'german', 4],
  ['spanish', { spanish: -0.1, english: -0.8 }, 'english', 4],
  ['spanish', { spanish: -0.1 }, undefined, 10],
  ['german', { german: -0.9, english: -0.1 }, 'german', 2],
])(
  'who has said what he speaks gets no text in %s that is none of it: %j',
  async (found, sureness, heard, questions) => {
    vi.stubEnv('SPOKEN_LANGUAGES', 'de en');
    // The row is spread last, so its own number for the found language replaces the -0.1, as with
    // German at -0.9.
    const { asked, hear } = await openEar(found, { [found]: -0.1, ...sureness });
    expect([await hear(), await hear()]).toEqual([heard, heard]);
    expect(asked).toHaveLength(questions);
  },
);

// The first and last rows have the same sureness and differ only in length: at 1.4 seconds German
// at -0.17 is taken over Japanese at -0.04, at 6 seconds it is not. In the middle row English is
// surer than German, and Japanese stays.
test.each([
  [
    'german',
    'a word or two that are as surely Japanese',
    1.4,
    { japanese: -0.04, german: -0.17, english: -0.3 },
  ],
  [
    'japanese',
    'a word or two that are more surely English',
    1.4,
    { japanese: -0.04, german: -0.17, english: -0.1 },
  ],
  ['japanese', 'a sentence', 6, { japanese: -0.04, german: -0.17, english: -0.3 }],
])('hears %s on a German computer in %s', async (heard, _what, end, sureness) => {
  vi.resetModules();
  vi.stubEnv('SPOKEN_LANGUAGES', '');
  vi.stubEnv('UI_LANGUAGE', 'de');
  const { inOwnLanguage } = await import('./inOwnLanguage.ts');
  const ask = inOwnLanguage(async ({ language = 'japanese' }) => ({
    language,
    text: language,
    segments: [{ start: 0, end, avg_logprob: Object(sureness)[language] }],
  }));
  expect(await ask({})).toMatchObject({ language: heard });
});

test('a language is asked for by the name that the model knows', async () => {
  vi.stubEnv('SPOKEN_LANGUAGES', 'en tl');
  const { hear } = await openEar('english', { english: -0.9, tagalog: -0.1 });
  // The stub is sure only under "tagalog". Asked for "tl", it would answer without segments.
  expect(await hear()).toBe('tagalog');
});

test('one of several own languages gives way to another of which the model is surer, but not to English', async () => {
  vi.resetModules();
  vi.stubEnv('SPOKEN_LANGUAGES', 'en de fr');
  const { inOwnLanguage } = await import('./inOwnLanguage.ts');
  const sureness: Readonly<Record<string, number>> = { french: -0.7, german: -0.2, english: -0.1 };
  const ask = inOwnLanguage(async ({ language = 'french' }) => ({
    language,
    text: language,
    segments: [{ avg_logprob: sureness[language] }],
  }));
  // French was found at -0.7, and German at -0.2 replaces it. English is the surest at -0.1, and
  // still isn't taken.
  expect(await ask({})).toMatchObject({ language: 'german' });
});

test.each([
  ['the surest words in another', { german: 'der Region', spanish: 'la reunión' }, 'la reunión'],
  ['nothing for a noise', { german: '*Musik*', spanish: '[Música]' }, ''],
])('a remark in one of his languages, however sure, gives way to %s', async (_name, texts, text) => {
  vi.stubEnv('SPOKEN_LANGUAGES', 'en de es');
  const { inOwnLanguage } = await import('./inOwnLanguage.ts');
  const sureness: Readonly<Record<string, number>> = { english: -0.2, german: -1.1, spanish: -0.4 };
  const answers: Readonly<Record<string, string>> = { english: '(speaking in foreign language)', ...texts };
  const ask = inOwnLanguage(
    async ({ language = 'english' }) => ({
      language,
      text: answers[language],
      segments: [{ avg_logprob: sureness[language] }],
    }),
    true,
  );
  expect(await ask({})).toMatchObject({ text });
});
