/*
 * Checks language changes, the fallback to English and unescaped values on the one `i18nMain`
 * instance.
 */
import { afterEach, expect, it } from 'vitest';
import { changeLanguage, i18nMain, translate } from './i18nMain.ts';

// The tests share that instance, so German would otherwise last into the next test.
afterEach(() => void changeLanguage('en'));

it('speaks a new language at once, and English where that language has no text', () => {
  // With `returnEmptyString` off, the empty tooltip counts as missing.
  i18nMain.addResourceBundle('de', 'translation', { tray: { quit: 'Beenden', tooltip: '' } });
  expect([changeLanguage('de-DE'), translate('tray.quit'), translate('tray.tooltip')]).toEqual([
    'de',
    'Beenden',
    i18nMain.getFixedT('en')('tray.tooltip'),
  ]);
});

it('fills in values as they are', () => {
  expect(translate('dialog.loadFailure.detail.url', { url: 'https://a/?b&c' })).toBe('URL: https://a/?b&c');
});
