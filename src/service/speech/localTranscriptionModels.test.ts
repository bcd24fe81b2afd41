/*
 * Checks the rows built from the real model registries: their order, which are downloaded and
 * which one is the default. Each stubbed store knows a single downloaded id. The counts in the
 * first test follow the registries, so adding a model there changes them.
 */
import { expect, test } from 'vitest';
import { listLocalTranscriptionModels } from './localTranscriptionModels.ts';

const store = (...downloaded: string[]) => ({ isModelDownloaded: (id: string) => downloaded.includes(id) });
const stores = { whisper: store('base'), parakeet: store('selvara-v0.1.0') };

test('lists whisper models first, then the others by the engine that runs them', () => {
  const models = listLocalTranscriptionModels(stores, {});
  expect(models.map(({ provider }) => provider)).toEqual([
    ...Array(6).fill('whisper'),
    ...Array(4).fill('nvidia'),
    'cohere',
    'nvidia',
  ]);
  expect(models.filter(({ downloaded }) => downloaded).map(({ model }) => model)).toEqual([
    'base',
    'selvara-v0.1.0',
  ]);
});

test.each([
  ['nvidia', 'selvara-v0.1.0', ['selvara-v0.1.0']],
  ['cohere', 'cohere-transcribe-03-2026', ['cohere-transcribe-03-2026']],
  ['nvidia', 'cohere-transcribe-03-2026', []],
  ['whisper', 'base', ['base']],
  [undefined, 'selvara-v0.1.0', []],
])('with %s and %s chosen the default is %j', (provider, model, expected) => {
  // PARAKEET_MODEL takes the model of the case, while the whisper setting stays 'base'. With
  // 'nvidia' and the cohere model no row matches, because that model's row carries the provider
  // 'cohere'.
  const environment = {
    LOCAL_TRANSCRIPTION_PROVIDER: provider,
    LOCAL_WHISPER_MODEL: 'base',
    PARAKEET_MODEL: model,
  };
  const models = listLocalTranscriptionModels(stores, environment);
  expect(models.filter((row) => row.default).map((row) => row.model)).toEqual(expected);
});
