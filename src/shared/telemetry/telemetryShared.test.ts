import { expect, it } from 'vitest';
import { dictationEngineFor, durationBucket } from './telemetryShared.ts';

it.each([
  [0, '<10s'],
  [9999, '<10s'],
  [10_000, '10-30s'],
  [3_599_999, '30-60m'],
  [3_600_000, '60m+'],
  [-1, null],
  [Number.NaN, null],
])('puts %s ms into the range %s', (duration, bucket) => {
  expect(durationBucket(duration)).toBe(bucket);
});

it.each([
  [true, 'nvidia', 'openai', 'local-parakeet', 'parakeet'],
  [true, 'whisper', 'openai', 'openai-fallback', 'openai'],
  [false, 'whisper', 'groq', 'local-fallback', 'local_fallback'],
  [false, 'whisper', 'custom', 'openai', 'self_hosted'],
  [false, 'whisper', '', undefined, 'other'],
])(
  'with a local engine %s (%s) and provider %s names the source %s %s',
  (useLocalWhisper, localTranscriptionProvider, cloudTranscriptionProvider, source, engine) => {
    const settings = { useLocalWhisper, localTranscriptionProvider, cloudTranscriptionProvider };
    expect(dictationEngineFor(settings, source)).toBe(engine);
  },
);
