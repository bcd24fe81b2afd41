/*
 * Checks what follows from a model's id (runtime, decoder, files and start language) and how a
 * system's version decides whether the Parakeet family may run.
 */
import { expect, test } from 'vitest';
import { assertParakeetSupported, compareVersions, getParakeetCapability } from './parakeetCapability.ts';
import {
  getModelRuntime,
  getRequiredModelFiles,
  getSherpaModelType,
  isSherpaLocalProvider,
  resolveModelLanguage,
} from './parakeetModelInfo.ts';

// Plain objects inherit "constructor", so a lookup that didn't ask for own keys would find a
// function there instead of falling back to an offline transducer without a named decoder.
test.each([
  ['parakeet-tdt-0.6b-v3', 'offline', 'nemo_transducer', null],
  ['parakeet-unified-en-0.6b', 'offline', null, null],
  ['nemotron-3.5-asr-streaming-0.6b', 'online', null, null],
  ['cohere-transcribe-03-2026', 'offline', null, 'de'],
  ['selvara-v0.1.0', 'offline', 'nemo_transducer', null],
  ['constructor', 'offline', null, null],
])('%s runs %s, with the decoder %s and the language %s', (id, runtime, decoder, language) => {
  expect([getModelRuntime(id), getSherpaModelType(id), resolveModelLanguage(id, ' DE ')]).toEqual([
    runtime,
    decoder,
    language,
  ]);
  // The one row with a language is also the one whose model needs the separate data file; the
  // transducers need a joiner instead.
  expect(getRequiredModelFiles(id)).toContain(language ? 'encoder.int8.onnx.data' : 'joiner.int8.onnx');
});

// The region is cut off after a hyphen or an underscore; an unlisted or missing language becomes
// "en".
test.each([
  ['zh-CN', 'zh'],
  ['pt_BR', 'pt'],
  ['auto', 'en'],
  ['sv', 'en'],
  [undefined, 'en'],
])('a model without language detection is started for %s as %s', (language, started) => {
  expect(resolveModelLanguage('cohere-transcribe-03-2026', language)).toBe(started);
});

test('two local providers run on the Sherpa servers', () => {
  expect(['nvidia', 'cohere', 'whisper', null].map(isSherpaLocalProvider)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

// Parts count as whole numbers: read as a decimal, 15.10 would come before 15.9.
test.each([
  ['15.5', '15.5.0', 0],
  ['15.10', '15.9', 1],
  ['14.2.1', '15', -1],
])('version %s against %s gives %d', (left, right, order) => {
  expect(compareVersions(left, right)).toBe(order);
});

// The minimum binds macOS alone, so Windows 10.0 passes although 10 is below 15.5. A Mac of
// unknown version passes too.
test.each([
  ['darwin', '15.4.1', false],
  ['darwin', '15.5', true],
  ['darwin', undefined, true],
  ['win32', '10.0', true],
  ['linux', '6.1', true],
] as const)('%s %s supports the family: %s', (platform, version, supported) => {
  expect(getParakeetCapability({ platform, version }).supported).toBe(supported);
  const failure = { code: 'PARAKEET_UNSUPPORTED_OS', minimumMacOSVersion: '15.5' };
  const check = () => assertParakeetSupported({ platform, version });
  if (supported) check();
  else expect(check).toThrow(expect.objectContaining(failure));
});
