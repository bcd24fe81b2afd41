/*
 * Checks, through the first featured dictation model, that the recommendation depends on the
 * languages in the settings: a fixed preferred language counts alone, while `auto` brings in the
 * spoken list.
 */
import { afterEach, expect, it } from 'vitest';
import { featuredModels } from '../onboarding/useLocalModelChoice.ts';
import { useSettingsStore } from '../settings/index.ts';

// With `true` the whole state is replaced, not merged, so no language leaks into the next row.
afterEach(() => useSettingsStore.setState(useSettingsStore.getInitialState(), true));

it.each([
  ['de', [], 'parakeet-tdt-0.6b-v3'],
  ['ar', [], 'nemotron-3.5-asr-streaming-0.6b'],
  ['zh-CN', [], 'base'],
  ['auto', ['en', 'fr'], 'parakeet-tdt-0.6b-v3'],
  ['auto', ['en', 'ja'], 'nemotron-3.5-asr-streaming-0.6b'],
  ['auto', ['de', 'ar', 'zh-TW'], 'base'],
])(
  'who speaks %s %j is recommended a model that hears it all',
  (preferredLanguage, spokenLanguages, model) => {
    useSettingsStore.setState({ preferredLanguage, spokenLanguages });
    expect(featuredModels('dictation', false)[0]).toBe(model);
  },
);
