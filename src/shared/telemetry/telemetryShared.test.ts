import { expect, it } from 'vitest';
import {
  changedTelemetrySettingKeys,
  countBucket,
  dictationEngineFor,
  durationBucket,
} from './telemetryShared.ts';

it.each([
  [0, '<10s'],
  [9999, '<10s'],
  [10_000, '10-30s'],
  [3_599_999, '30-60m'],
  [3_600_000, '60m+'],
  [-1, null],
  [Number.NaN, null],
  [Number.POSITIVE_INFINITY, null],
])('puts %s ms into the range %s', (duration, bucket) => {
  expect(durationBucket(duration)).toBe(bucket);
});

it.each([
  [0, '0'],
  [2, '2'],
  [3, '3-5'],
  [5, '3-5'],
  [6, '6-10'],
  [11, '11+'],
  [2.5, null],
  [-1, null],
])('puts a count of %s into the range %s', (count, bucket) => {
  expect(countBucket(count)).toBe(bucket);
});

it('names the counted settings that differ, in the order of the list', () => {
  const before = { autoPasteEnabled: true, useLocalWhisper: true, theme: 'dark' };
  const after = { autoPasteEnabled: false, useLocalWhisper: false, theme: 'light' };
  expect(changedTelemetrySettingKeys(before, after)).toEqual(['useLocalWhisper', 'autoPasteEnabled']);
  expect(changedTelemetrySettingKeys(undefined, after)).toEqual([]);
});

it.each([
  [true, 'nvidia', 'openai', 'local-parakeet', 'parakeet'],
  [true, 'whisper', 'openai', 'openai-fallback', 'openai'],
  [true, 'whisper', 'openai', 'local-fallback', 'local_fallback'],
  [false, 'whisper', 'custom', 'openai', 'self_hosted'],
  [false, 'whisper', '', undefined, 'other'],
])(
  'with a local engine %s (%s) and provider %s names the source %s %s',
  (useLocalWhisper, localTranscriptionProvider, cloudTranscriptionProvider, source, engine) => {
    const settings = { useLocalWhisper, localTranscriptionProvider, cloudTranscriptionProvider };
    expect(dictationEngineFor(settings, source)).toBe(engine);
  },
);
