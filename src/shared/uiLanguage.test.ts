/*
 * Checks that language tags in any case, with hyphens or underscores, lead to an interface
 * language.
 */
import { expect, test } from 'vitest';
import { normalizeUiLanguage } from './uiLanguage.ts';

// One Traditional part is enough, so 'zh-Hans-HK' gives 'zh-TW'.
test.each([
  [undefined, 'en'],
  ['  ', 'en'],
  ['en_US', 'en'],
  [' fr-CA ', 'fr'],
  ['PT-br', 'pt'],
  ['ZH_cn', 'zh-CN'],
  ['zh', 'zh-CN'],
  ['zh-SG', 'zh-CN'],
  ['zh_Hant_TW', 'zh-TW'],
  ['zh-MO', 'zh-TW'],
  ['zh-Hans-HK', 'zh-TW'],
  ['zhx', 'en'],
  ['nb-NO', 'en'],
])('the tag %s shows the interface in %s', (tag, language) => {
  expect(normalizeUiLanguage(tag)).toBe(language);
});
