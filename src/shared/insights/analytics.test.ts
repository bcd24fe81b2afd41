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
  expect(localDateKey(new Date(2026, 0, 5, 23, 59))).toBe('2026-01-05');
});

it.each([
  [true, 'local', 'openai-fallback', 'byok'],
  [false, 'providers', 'local-fallback', 'local'],
  [false, 'self-hosted', 'openai', 'self_hosted'],
  [false, 'other', 'lan', 'self_hosted'],
  [false, 'other', undefined, 'unknown'],
  [true, 'providers', 'openai', 'local'],
])(
  'with a local engine %s, mode %s and provider %s was transcribed: %s',
  (useLocalWhisper, transcriptionMode, provider, mode) => {
    expect(resolveAnalyticsMode({ useLocalWhisper, transcriptionMode }, provider)).toBe(mode);
  },
);
