/*
 * Runs a selection through the repair for a picker's offer, where null means that it may stay and
 * an object is the replacement.
 */
import { expect, test } from 'vitest';
import { reconcileCloudProviderSelection } from './reconcileCloudProviderSelection.ts';

const openai = { id: 'openai', models: [{ id: 'whisper-1' }, { id: 'gpt-4o-transcribe' }] };
const groq = { id: 'groq' };
/**
 * Spread over the default `hasCustomUrl: false` in the test body; rows with `{}` keep that
 * default.
 */
const CUSTOM_ADDRESS = { hasCustomUrl: true };

// A provider still on offer is kept and only its model replaced, by the first listed, even with a
// custom address. A provider without a model list accepts any model, and as a replacement it gets
// an empty one.
test.each([
  ['openai', 'gpt-4o-transcribe', [groq, openai], {}, null],
  ['openai', 'nova-3', [groq, openai], CUSTOM_ADDRESS, { provider: 'openai', model: 'whisper-1' }],
  ['groq', 'anything', [openai, groq], {}, null],
  ['custom', 'mine', [openai], {}, null],
  ['deepgram', 'nova-3', [openai], {}, { provider: 'openai', model: 'whisper-1' }],
  ['deepgram', 'nova-3', [openai], CUSTOM_ADDRESS, { provider: 'custom', model: 'nova-3' }],
  ['deepgram', '', [], {}, { provider: 'custom', model: 'whisper-1' }],
  ['deepgram', 'nova-3', [groq], {}, { provider: 'groq', model: '' }],
])(
  '%s with %s in a picker of %j and %j becomes %j',
  (provider, model, allowedProviders, custom, repaired) => {
    const selection = { selectedProvider: provider, selectedModel: model, allowedProviders };
    expect(reconcileCloudProviderSelection({ ...selection, hasCustomUrl: false, ...custom })).toEqual(
      repaired,
    );
  },
);
