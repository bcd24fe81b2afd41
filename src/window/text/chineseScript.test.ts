/*
 * Checks how the target script is chosen, what prompt a whisper model gets, and how text is
 * converted. The conversion is tested twice: with the real dictionaries for its wording, and with
 * a fake loader that counts its calls for loading and failure.
 */
import { afterAll, expect, test } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import {
  applyChineseScript,
  type ChineseScriptPreference,
  createScriptConversion,
  mergeWhisperPrompt,
  resolveChineseScriptTarget,
} from './chineseScript.ts';

const { stop } = fakeService({ getLogLevel: () => 'info', log: () => ({ success: true }) });
afterAll(stop);

// An explicit language wins even over kana and an opposite preference. With detection, `这` alone
// does not make a text Chinese if kana or hangul stand beside it, and `資料` stays undecided because
// Japanese writes both characters too.
test.each<[language: string, preference: ChineseScriptPreference, text: string | undefined, string | null]>([
  ['zh-CN', 'traditional', '会議の資料', 'simplified'],
  ['zh-TW', 'as-transcribed', undefined, 'traditional'],
  ['auto', 'simplified', '這是中文', 'simplified'],
  ['', 'traditional', '这是中文', 'traditional'],
  ['auto', 'as-transcribed', '这是中文', null],
  ['auto', 'simplified', undefined, null],
  ['auto', 'simplified', '会議の資料はこれだ、这', null],
  ['auto', 'simplified', '한국어 這', null],
  ['auto', 'simplified', '資料', null],
  ['ja', 'traditional', '这是中文', null],
])('language "%s" with the preference %s and the text %s: %s', (language, preference, text, target) => {
  expect(resolveChineseScriptTarget(language, preference, text)).toBe(target);
});

test('a speech model reads the script first and then the dictionary', () => {
  expect(mergeWhisperPrompt('  Kubernetes ', 'simplified')).toBe(
    '以下是简体中文。语言、学习、软件、网络。 Kubernetes',
  );
  // A blank dictionary and no target leave nothing to join, and the empty result becomes null.
  expect(mergeWhisperPrompt(' ', null)).toBeNull();
});

test('words change with the script, not only their characters', async () => {
  // Character by character this would give `軟件`; the dictionaries know the Taiwanese word `軟體`.
  expect(await applyChineseScript('新的软件', 'traditional')).toBe('新的軟體');
  expect(await applyChineseScript('新的軟體', 'simplified')).toBe('新的软件');
});

test('only Chinese text loads the dictionaries, and a failure costs no text and is tried again', async () => {
  let loads = 0;
  const convert = createScriptConversion(async () => {
    loads += 1;
    if (loads === 1) throw new Error('not there');
    return { simplified: (text) => `${text}!`, traditional: (text) => text };
  });
  expect(await convert('Latin', 'simplified')).toBe('Latin');
  expect(await convert('軟體', null)).toBe('軟體');
  expect(loads).toBe(0);
  // Both calls wait for the same failing load, so `loads` is 1 afterwards and each text comes back
  // unchanged.
  expect(await Promise.all([convert('軟體', 'simplified'), convert('體', 'simplified')])).toEqual([
    '軟體',
    '體',
  ]);
  // The failure cleared the kept promise, so this call loads again; the next one reuses that
  // result.
  expect(await convert('軟體', 'simplified')).toBe('軟體!');
  expect(await convert('軟體', 'simplified')).toBe('軟體!');
  expect(loads).toBe(2);
});
