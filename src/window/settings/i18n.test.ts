/*
 * Checks how a window picks its first language, how texts are filled in and fall back, and how
 * page and views follow a change of language. The start language is fixed when the module loads,
 * so those cases import a new copy for each row. The text tests and the view test share the one
 * imported instance: what they add to it remains, and a test that switches the language has to
 * switch back to English.
 */
import { act, renderHook } from '@testing-library/react';
import { createInstance } from 'i18next';
import { afterEach, expect, test, vi } from 'vitest';
import { bindDocumentLanguage } from './documentLanguage.ts';
import { i18n, useUiLocale } from './i18n.ts';

/**
 * Storage and browser language must be set before the import, because the module reads both while
 * it loads. Without the module reset, the import would return the copy that already exists.
 */
async function freshI18n(stored: string | null, preferred: string) {
  localStorage.clear();
  if (stored !== null) localStorage.setItem('uiLanguage', stored);
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(preferred);
  vi.resetModules();
  const fresh = await import('./i18n.ts');
  await fresh.textsLoaded;
  return fresh.i18n;
}
afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

// An empty stored value counts as no choice, so `es-MX` decides. In the last row the stored choice
// wins over the browser's German.
test.each([
  [null, 'de-AT', 'de'],
  [null, 'ko-KR', 'en'],
  ['', 'es-MX', 'es'],
  ['zh_Hant', 'de-AT', 'zh-TW'],
])('with %s stored and %s preferred, a window starts in %s', async (stored, preferred, language) => {
  expect((await freshI18n(stored, preferred)).language).toBe(language);
});

test('a text keeps the placeholders that got no value, for those who fill them in later', () => {
  i18n.addResource('en', 'translation', 'test.greeting', 'Hello {{name}}, I am {{agentName}}');
  // The angle brackets come through because escaping is switched off.
  expect(i18n.t('test.greeting', { name: '<Ada>' })).toBe('Hello <Ada>, I am {{agentName}}');
});

test('a text shows counts and percentages as its language writes them, and other numbers as they are', () => {
  const texts = ['en', 'de'].map((language) => {
    // 41 is divided by 100 before it is formatted as a percentage. Only the name `count` gets
    // digit grouping, which is why 8080 stays as it is.
    i18n.addResource(language, 'translation', 'test.done', '{{done, percent}} of {{count}} at port {{port}}');
    return i18n.t('test.done', { done: 41, count: 1000, port: 8080, lng: language });
  });
  // The escape makes the no-break space of the German form visible.
  expect(texts).toEqual(['41% of 1,000 at port 8080', '41\u00a0% of 1.000 at port 8080']);
});

test('a language shows its own text even when empty, else English, else the default or the path', async () => {
  // The last argument merges deeply; otherwise the new `test` object would replace the keys that
  // earlier tests put under that name.
  i18n.addResourceBundle('en', 'translation', { test: { both: 'English', english: 'Only English' } }, true);
  i18n.addResourceBundle('it', 'translation', { test: { both: '' } }, true);
  await i18n.changeLanguage('it');
  expect([
    i18n.t('test.both'),
    i18n.t('test.english'),
    i18n.t('test.nowhere', { defaultValue: 'Default' }),
    i18n.t('test.nowhere'),
  ]).toEqual(['', 'Only English', 'Default', 'test.nowhere']);
  // The instance is shared, and the last test expects to start in English.
  await i18n.changeLanguage('en');
});

test('the page takes over language and reading direction until it is released', async () => {
  const source = createInstance();
  // Empty resources are enough, since only the language's code matters here.
  await source.init({ lng: 'en', resources: { en: {}, ar: {}, de: {} } });
  const root = { lang: '', dir: '' };
  const release = bindDocumentLanguage(source, root);
  // Binding writes the current language at once, without waiting for a change.
  expect(root).toEqual({ lang: 'en', dir: 'ltr' });
  await source.changeLanguage('ar');
  expect(root).toEqual({ lang: 'ar', dir: 'rtl' });
  release();
  await source.changeLanguage('de');
  // Releasing stops the updates but does not restore the earlier values.
  expect(root).toEqual({ lang: 'ar', dir: 'rtl' });
});

test('a view that formats dates follows the language', async () => {
  // i18next resolves to a language only if it has texts, so French gets at least one.
  i18n.addResource('fr', 'translation', 'test.word', 'mot');
  const { result } = renderHook(useUiLocale);
  expect(result.current).toBe('en');
  await act(() => i18n.changeLanguage('fr'));
  expect(result.current).toBe('fr');
  // Still inside `act`, because the mounted view is drawn again by this change too.
  await act(() => i18n.changeLanguage('en'));
});
