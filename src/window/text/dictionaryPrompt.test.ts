/*
 * Checks the limits for dictionary prompts, where they are cut, and how single terms are cleaned.
 */
import { expect, test } from 'vitest';
import { dictionaryKeywords, dictionaryPromptLimit, trimDictionaryPrompt } from './dictionaryPrompt.ts';

// Groq's limit goes before the model's, and its host in a custom endpoint is enough.
test.each([
  [{ provider: 'groq', model: 'gpt-4o-transcribe' }, 890],
  [{ provider: 'custom', endpoint: 'https://api.groq.com/openai/v1' }, 890],
  [{ provider: 'openai', model: 'GPT-4o-mini-transcribe' }, 8000],
  [{ provider: 'openai', model: 'whisper-1' }, 900],
  [{}, 900],
])('%o may carry %i characters', (request, limit) => {
  expect(dictionaryPromptLimit(request)).toBe(limit);
});

// Twelve characters give `one, two, th`, which is cut back to the last comma. A comma at the very
// start is ignored, since cutting there would leave nothing.
test.each([
  ['one, two, three', 15, 'one, two, three', false],
  ['one, two, three', 12, 'one, two', true],
  [',onetwothree', 6, ',onetw', true],
  [null, 5, null, false],
])('"%s" within %i characters is "%s"', (prompt, limit, trimmed, truncated) => {
  expect(trimDictionaryPrompt(prompt, limit)).toEqual({
    prompt: trimmed,
    originalLength: prompt?.length ?? 0,
    truncated,
  });
});

test('terms hold nothing that would have the request refused', () => {
  expect(dictionaryKeywords(['a <b> c', ' ', 'two\r\nlines', 'Smyth, Jonas'])).toEqual([
    'a b c',
    'two lines',
    'Smyth, Jonas',
  ]);
});
