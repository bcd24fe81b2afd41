/*
 * Checks how durations, counts, changed settings and dictation engines are reduced to coarse
 * labels. The tables concentrate on the edges of the ranges and on input that has no range, for
 * which null is expected.
 */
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
  // Both orders differ on purpose of the check: autoPasteEnabled is written first here, yet
  // useLocalWhisper comes first in the list. The theme differs too, but is not a counted setting.
  expect(changedTelemetrySettingKeys(before, after)).toEqual(['useLocalWhisper', 'autoPasteEnabled']);
  expect(changedTelemetrySettingKeys(undefined, after)).toEqual([]);
});

// The second and third rows show that a fallback source outweighs the mode and provider. In the
// last, nothing is known and the answer is 'other'.
it.each([
  ['local', 'nvidia', 'local-parakeet', 'parakeet'],
  ['local', 'whisper', 'openai-fallback', 'openai'],
  ['providers', 'groq', 'local-fallback', 'local_fallback'],
  ['providers', 'custom', 'openai', 'self_hosted'],
  ['self-hosted', '', 'openai', 'self_hosted'],
  ['providers', '', undefined, 'other'],
] as const)('with mode %s and provider "%s" names the source %s %s', (mode, provider, source, engine) => {
  expect(dictationEngineFor({ mode, provider }, source)).toBe(engine);
});
