/*
 * Pins down how a model id and a provider setting are turned into the provider to call, the shape
 * of the chat request and the name on show. Most cases run against the real registries, so a
 * change to a listed model can alter a result here without any change to the rules. The cleanup
 * provider in the settings is an input to the lookup as well, which is why it is set before each
 * test.
 */
import { beforeEach, expect, test } from 'vitest';
import { setStringSetting } from '../settings/index.ts';
import { DEFAULT_LOCAL_ASR_SELECTION } from './localASROrganization.ts';
import {
  getCloudModel,
  getModelProvider,
  getOpenAiApiConfig,
  getProviderDisplayName,
  isProviderValidForMode,
  resolveInferenceProvider,
} from './modelRegistry.ts';

// A later test switches this setting, and `getModelProvider` reads it before anything else, so
// each test has to start from a known value.
beforeEach(() => setStringSetting('cleanupProvider', 'openai'));

// Ids missing from the registries fall through to the ordered patterns. `gpt-oss-safeguard` ends
// empty because the OpenAI pattern excludes `gpt-oss` and the local one names only
// `gpt-oss-20b-mxfp4`; `qwen/qwen3-32b` meets the Groq pattern before the broader local `qwen`.
test.each([
  ['openai/gpt-oss-120b', 'groq'],
  ['gpt-oss-20b-mxfp4', 'local'],
  ['gpt-oss-120b', 'tinfoil'],
  ['claude-3-haiku', 'anthropic'],
  ['gemini-9-pro', 'gemini'],
  ['gemma-2-9b', 'local'],
  ['gpt-4o-mini', 'openai'],
  ['gpt-oss-safeguard', ''],
  ['qwen/qwen3-32b', 'groq'],
  ['qwen3-14b', 'local'],
  ['llama-3.3-70b-versatile', 'groq'],
  ['mistral-large-latest', 'local'],
  ['foo', ''],
])('the model %s is served by "%s"', (model, provider) => expect(getModelProvider(model)).toBe(provider));

test('how dictations are cleaned up decides where ids leave it open', () => {
  setStringSetting('cleanupProvider', 'tinfoil');
  // A listed id keeps its own provider even here; the setting only takes the id that no list
  // holds, ahead of the Claude pattern.
  expect([getModelProvider('claude-3-haiku'), getModelProvider('gpt-5.5')]).toEqual(['tinfoil', 'openai']);
  setStringSetting('cleanupProvider', 'custom');
  expect(getModelProvider('gpt-5.5')).toBe('custom');
  // The configured name is trimmed and, being a local family, becomes `local` without a look at
  // the model. With nothing configured the model decides, and the custom setting takes any.
  expect(resolveInferenceProvider(' gemma ', 'gpt-5.5')).toBe('local');
  expect(resolveInferenceProvider(undefined, 'gpt-5.5')).toBe('custom');
});

// A token parameter in a model's entry wins. Otherwise an id with a slash at OpenRouter gets
// `max_tokens`, and bare ids are matched from their start: `openai/gpt-4o` at a custom address
// misses the `gpt-4o` pattern and gets the last default, without a temperature.
test.each([
  ['gpt-5.5', undefined, 'max_completion_tokens', false],
  ['gpt-4.1-mini', undefined, 'max_completion_tokens', true],
  ['gpt-4.1-next', undefined, 'max_completion_tokens', true],
  ['corti-s1', undefined, 'max_tokens', true],
  ['claude-opus-4-7', undefined, 'max_completion_tokens', false],
  ['anthropic/claude-opus-4-7', 'openrouter', 'max_tokens', false],
  ['anthropic/claude-haiku-4-5', 'openrouter', 'max_tokens', true],
  ['unknown/model', 'openrouter', 'max_tokens', true],
  ['openai/gpt-4o', 'custom', 'max_completion_tokens', false],
  ['gpt-4', undefined, 'max_tokens', true],
  ['gpt-4-turbo', undefined, 'max_tokens', true],
  ['gpt-4o', undefined, 'max_tokens', true],
  ['gpt-3.5-turbo', undefined, 'max_tokens', true],
] as const)(
  'a request to %s at %s limits %s, with a temperature: %s',
  (model, provider, tokenParam, temperature) => {
    expect(getOpenAiApiConfig(model, provider)).toEqual({ tokenParam, supportsTemperature: temperature });
  },
);

test('a vendor before the id counts at OpenRouter only', () => {
  const model = 'google/gemini-3.5-flash-lite';
  expect([getCloudModel(model, 'openrouter')?.id, getCloudModel(model)]).toEqual([
    'gemini-3.5-flash-lite',
    undefined,
  ]);
});

test.each([
  ['gemma', 'local', true],
  ['qwen', 'providers', false],
  ['openrouter', 'providers', true],
  ['anything', 'self-hosted', true],
] as const)('the provider %s is valid for %s: %s', (provider, mode, valid) => {
  expect(isProviderValidForMode(provider, mode)).toBe(valid);
});

test('pickers show every provider by name', () => {
  // `constructor` comes back unchanged, so a name that every plain object inherits is not mistaken
  // for a listed provider.
  expect(['local', 'orvane', 'lan', 'anthropic', 'constructor'].map(getProviderDisplayName)).toEqual([
    'Local AI',
    'Orvane Cloud',
    'lan',
    'Anthropic',
    'constructor',
  ]);
});

test('the local engine starts on the recommended model', () => {
  expect(DEFAULT_LOCAL_ASR_SELECTION).toEqual({ provider: 'nvidia', modelId: 'parakeet-tdt-0.6b-v3' });
});
