/*
 * Checks word counts, date keys and the mode under which a dictation is counted.
 */
import { expect, it } from 'vitest';
import { countSpokenWords, localDateKey, resolveAnalyticsMode } from './analytics.ts';

it.each([
  ['', 0],
  ['  ', 0],
  [' one  two\tthree\n', 3],
  ['Well, yes.', 2],
  ['今日は良い天気です', 5],
  ['我们 like 北京', 3],
])('counts the words of %j', (text, words) => {
  expect(countSpokenWords(text)).toBe(words);
});

it('names a day by the local calendar', () => {
  // Months start at 0, so this is January, one minute before the local day ends.
  expect(localDateKey(new Date(2026, 0, 5, 23, 59))).toBe('2026-01-05');
});

// A local or self-hosted provider, or one ending in `-fallback`, outweighs the chosen mode.
// Otherwise the choice decides.
it.each([
  ['local', 'openai-fallback', 'byok'],
  ['providers', 'local-fallback', 'local'],
  ['self-hosted', 'openai', 'self_hosted'],
  ['providers', 'lan', 'self_hosted'],
  ['providers', undefined, 'byok'],
] as const)('with mode %s and provider %s was transcribed: %s', (chosen, provider, mode) => {
  expect(resolveAnalyticsMode(chosen, provider)).toBe(mode);
});
