/*
 * Checks the base codes, labels and spelling instructions derived from a language code.
 */
import { expect, test } from 'vitest';
import { getBaseLanguageCode, getLanguageInstruction, getLanguageLabel } from './languageSupport.ts';

// An unknown code serves as its own label; an empty one has no base code.
test.each([
  ['en-US', 'en', 'English (US)'],
  ['zh-TW', 'zh', 'Chinese (Traditional)'],
  ['fr', 'fr', 'French'],
  ['xx', 'xx', 'xx'],
  ['', null, ''],
])('"%s" is %s to speech models and "%s" to people', (code, base, label) => {
  expect([getBaseLanguageCode(code), getLanguageLabel(code)]).toEqual([base, label]);
});

test('language models hear how a language is spelled, where there is more than one way', () => {
  expect(getBaseLanguageCode('auto')).toBeNull();
  // Codes without an instruction give an empty string, never undefined.
  expect(['auto', 'fr', 'en-GB', ''].map(getLanguageInstruction)).toEqual([
    '',
    '',
    expect.stringContaining('British'),
    '',
  ]);
});
