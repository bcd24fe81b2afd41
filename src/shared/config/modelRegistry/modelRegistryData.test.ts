/*
 * Checks the assembled registry for rules that its types can't express: where downloads come from,
 * that ids and description keys don't clash, that named defaults are listed, and what some keys
 * look like in full. It reads the real data and fetches nothing, so a mistyped row fails here.
 */
import { expect, test } from 'vitest';
import { modelRegistryData } from './modelRegistryData.ts';
import { pickDefaultModelId } from './providerDefaultModel.ts';

const {
  parakeetModels,
  diarizationModels,
  whisperModels,
  transcriptionProviders,
  cloudProviders,
  localProviders,
} = modelRegistryData;

test('every speech model that is offered comes from its publisher, with a digest or a release that tells one', () => {
  const models = Object.values({ ...parakeetModels, ...diarizationModels, ...whisperModels });
  for (const model of models.filter(({ downloadUrl }) => downloadUrl !== null)) {
    const file = 'fileName' in model ? model.fileName : `${model.extractDir}.tar.bz2`;
    // A model without a digest passes only with the release record of the `asr-models` tag, so an
    // archive under another tag has to pin its digest.
    expect(model.sha256 ?? model.releaseUrl).toMatch(/^[0-9a-f]{64}$|\/releases\/tags\/asr-models$/);
    expect(model.downloadUrl).toMatch(new RegExp(`^https://(huggingface.co|github.com)/.*/${file}$`));
  }
  expect(models.filter((model) => 'recommended' in model && model.downloadUrl === null)).toEqual([]);
});

test('ids and description keys are unique where lookups rely on it', () => {
  const lists = [transcriptionProviders, cloudProviders, localProviders];
  for (const providers of lists) {
    const models = providers.flatMap((provider) => provider.models);
    for (const provider of providers) {
      expect(new Set(provider.models.map(({ id }) => id)).size).toBe(provider.models.length);
    }
    // Keys must differ across all providers of a list, not just within one. Distinct ids can still
    // collide, since `a.b` and `a-b` both become `a_b`.
    expect(new Set(models.map(({ descriptionKey }) => descriptionKey)).size).toBe(models.length);
  }
});

test('a provider offers its own default model', () => {
  // Picking falls back to the first model when the named one isn't listed, so a misspelt default
  // comes back as another id and fails the comparison.
  const providers = [...transcriptionProviders, ...cloudProviders].filter(({ defaultModel }) => defaultModel);
  expect(providers.map((provider) => pickDefaultModelId(provider))).toEqual(
    providers.map(({ defaultModel }) => defaultModel),
  );
});

test.each([
  ['cloud', 'gemini-3.5-flash', 'models.descriptions.cloud.gemini_gemini_3_5_flash'],
  ['transcription', 'corti-transcribe', 'models.descriptions.transcription.corti_transcribe'],
  ['transcription', 'nova-3', 'models.descriptions.transcription.deepgram_nova_3'],
  ['local', 'mistral-nemo-12b-instruct-q4_k_m', 'models.descriptions.local.mistral_nemo_12b_instruct_q4_k_m'],
] as const)('the %s model %s is described under %s', (section, id, key) => {
  const sections = { transcription: transcriptionProviders, cloud: cloudProviders, local: localProviders };
  const models = sections[section].flatMap<{ id: string; descriptionKey: string }>(({ models }) => models);
  expect(models.find((model) => model.id === id)?.descriptionKey).toBe(key);
});
