/*
 * Checks that voice activity settings of any type come out as valid numbers, and that each
 * context's switch falls back to its own default.
 */
import { expect, test } from 'vitest';
import {
  clampVadField,
  DEFAULT_WHISPER_VAD_CONFIG,
  resolveContextSileroEnabled,
  sanitizeWhisperVadConfig,
  type VadContext,
} from './whisperVad.ts';

// Empty text and null must be caught before conversion: `Number` makes both 0, which would be
// clamped to 0.1 instead of giving the default 0.5. A real 0 stays where the range allows it.
test.each([
  ['threshold', 2, 0.95],
  ['threshold', 0.05, 0.1],
  ['threshold', ' 0.7 ', 0.7],
  ['threshold', '', 0.5],
  ['threshold', undefined, 0.5],
  ['threshold', null, 0.5],
  ['threshold', 'abc', 0.5],
  ['minSpeechDurationMs', 249.5, 250],
  ['minSpeechDurationMs', 10, 50],
  ['speechPadMs', 0, 0],
  ['samplesOverlap', 0, 0],
] as const)('%s of %j becomes %d', (field, value, expected) => {
  expect(clampVadField(field, value)).toBe(expected);
});

test('a record keeps its known values and drops unknown fields', () => {
  expect(sanitizeWhisperVadConfig({ threshold: 0.3, other: 1 } as object)).toEqual({
    ...DEFAULT_WHISPER_VAD_CONFIG,
    threshold: 0.3,
  });
});

// Near misses such as `'true'` and `0` leave the default standing.
test.each([
  ['dictation', {}, false],
  ['dictation', { dictationSileroEnabled: 'true' }, false],
  ['dictation', { dictationSileroEnabled: true }, true],
  ['noteRecording', {}, true],
  ['meeting', { meetingSileroEnabled: 0 }, true],
  ['meeting', { meetingSileroEnabled: false }, false],
  ['other', {}, true],
] as const)('in the context %s with %j voice activity is %s', (context, settings, expected) => {
  expect(resolveContextSileroEnabled(settings, context as VadContext)).toBe(expected);
});
