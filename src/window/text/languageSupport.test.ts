import { expect, test } from 'vitest';
import { getBaseLanguageCode, getLanguageInstruction, getLanguageLabel } from './languageSupport.ts';

test.each([
  ['en-US', 'en', 'English (US)'],
  ['zh-TW', 'zh', 'Chinese (Traditional)'],
  ['fr', 'fr', 'French'],
  ['xx', 'xx', 'xx'],
  ['', null, ''],
])('"%s" is %s to speech models and "%s" to people', (code, base, label) => {
  expect([getBaseLanguageCode(code), getLanguageLabel(code)]).toEqual([base, label]);
});

test('language models hear the language, by its own instruction or the general one', () => {
  expect(getBaseLanguageCode('auto')).toBeNull();
  expect(getLanguageInstruction('auto')).toContain('auto-detect');
  expect(getLanguageInstruction('fr')).toContain('French');
  expect(getLanguageInstruction('af')).toContain('"af"');
  expect(getLanguageInstruction('')).toBe('');
});
