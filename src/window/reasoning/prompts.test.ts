import { expect, it, onTestFinished, vi } from 'vitest';
import { loadLanguage } from '../../locales/index.ts';
import { differenceOf } from '../../shared/reasoning/differenceOf.ts';
import { SUPPORTED_UI_LANGUAGES } from '../../shared/uiLanguage.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { getAgentName, getSettings, i18n, type PromptKind } from '../settings/index.ts';
import { setAgentName } from '../settings/useAgentName.ts';
import { getDefaultPromptText, resolvePrompt } from './prompts.ts';

it('fills in a prompt of the user, and adds the spelling before the dictionary', () => {
  const settings = { ...getSettings(), preferredLanguage: 'en-GB', customDictionary: ['One', 'Two'] };
  expect(resolvePrompt('cleanup', settings, ' ', '{{agentName}} at work')).toMatch(
    /^Assistant at work\n\n.*British.*\n\nCustom dictionary.*: One, Two$/i,
  );
});

it('tells whoever carries out an order which day it is', () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 4, 12) });
  onTestFinished(() => void vi.useRealTimers());
  const isTold = (kind: PromptKind) =>
    resolvePrompt(kind, getSettings(), null).includes('Today is Monday, January 4, 2027.');
  expect((['dictationAgent', 'chatAgent', 'cleanup', 'translate'] as const).filter(isTold)).toEqual([
    'dictationAgent',
    'chatAgent',
  ]);
});

it("takes a language's own prompt, and English for what it lacks", () => {
  i18n.addResource('zh-TW', 'prompts', 'translatePrompt', '翻譯成{{targetLanguage}}');
  const languages = { uiLanguage: 'zh-Hant-HK', translationTargetLanguage: '$&' };
  expect(resolvePrompt('translate', { ...getSettings(), ...languages }, null)).toBe('翻譯成$&');
  expect(getDefaultPromptText('cleanup', 'zh-TW')).toBe(getDefaultPromptText('cleanup'));
});

it.each(SUPPORTED_UI_LANGUAGES)(
  'shows a model in %s what the check of its clean-up lets pass',
  async (language) => {
    const { cleanupPrompt = '' } = (await loadLanguage(language))?.prompts ?? {};
    const examples = [
      ...cleanupPrompt.matchAll(/<transcript>(.+)<\/transcript>\n[^:：]+[:：] ?((?:.+\n?)+)/g),
    ];
    const shown = examples.map(([, spoken = '', cleaned = '']) => [spoken, cleaned.trim()] as const);
    expect(shown.map(([spoken, cleaned]) => differenceOf(spoken, cleaned))).toEqual([null, null, null]);
  },
);

it('replaces the name in the dictionary, also at the first renaming', () => {
  onTestFinished(fakeService().stop);
  getSettings().applyCustomDictionaryFromExternal(['orvane', 'Kubernetes']);
  setAgentName(' Nova ');
  expect([getAgentName(), getSettings().customDictionary]).toEqual(['Nova', ['Kubernetes', 'Nova']]);
  setAgentName('NOVA');
  expect(getSettings().customDictionary).toEqual(['Kubernetes', 'Nova']);
});
