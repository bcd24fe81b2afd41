import { expect, test } from 'vitest';
import type { Translate } from '../../shared/translate.ts';
import { sayFailure } from '../sayFailure.ts';
import { storedFailure } from './storedFailure.ts';

const t: Translate = (key, values = {}) => `${key.split('.').at(-1)}(${Object.values(values).join(', ')})`;

const said = (row: { message: string; code?: string; details?: object }) => {
  const details = row.details ? JSON.stringify(row.details) : null;
  const failure = storedFailure({
    error_message: row.message,
    error_code: row.code ?? null,
    error_details: details,
  });
  return failure && sayFailure(failure, t);
};

test.each([
  ['Audio file not found', 'audioMissing()'],
  ['API Error: 418 teapot', 'API Error: 418 teapot'],
  ['API Error: 400 {"error":{"message":"No such model","code":null}}', 'No such model'],
  ['xAI API Error: 400 {"error":"Bad audio"}', 'Bad audio'],
  [
    'OpenAI API failed: API Error: 400 {"message":"Too long"}. Local fallback also failed: no model',
    'OpenAI API failed: Too long. Local fallback also failed: no model',
  ],
  [
    'Mistral API Error: 422 {"detail":[{"loc":["body","language"],"msg":"Unknown value"}]}',
    'language: Unknown value',
  ],
  ['API Error: 401 {"detail":{"status":"quota","message":"Nothing left"}}', 'Nothing left'],
  ['API Error: 400 {"err_msg":"Bad Request"}', 'Bad Request'],
  ['API Error: 400 {"oops":1}', 'API Error: 400 {"oops":1}'],
  ['Parakeet failed: fetch failed', 'engineFailed(Parakeet, unreachable())'],
  ['Connection lost (code: 1006)', 'generic()'],
  ['Local Whisper failed: ENOSPC: no space left on device, write', 'diskFull()'],
  ['Parakeet failed: parakeet-ws transcription timed out', 'engineFailed(Parakeet, stopped())'],
  [
    'Parakeet failed: Parakeet model "v3" not downloaded. Please download it from Settings.. OpenAI fallback also failed: Busy',
    'fallbackFailed(engineFailed(Parakeet, modelMissing(Parakeet, v3)), Busy)',
  ],
])('an old row that holds "%s" is said in the language of the user', (message, expected) => {
  expect(said({ message })).toBe(expected);
});

test('two failures in one text are two sentences', () => {
  const reason = { message: 'Wait...' };
  const first = { message: 'The disk is full.' };
  const failure = { message: '', messageKey: 'x', messageParams: { first, reason } };
  const tell: Translate = (_key, { first: one, reason: other } = {}) => `${one}. Then: ${other}`;
  expect(sayFailure(failure, tell)).toBe('The disk is full. Then: Wait...');
});

test('a row says its own text, or that of its code', () => {
  const details = { messageKey: 'a.failed', messageParams: { name: 'Whisper', reason: { message: 'Full' } } };
  expect(said({ message: 'Whisper failed', code: 'INVALID_KEY', details })).toBe('failed(Whisper, Full)');
  expect(said({ message: 'No', code: 'INVALID_KEY' })).toBe('providerKeyRejected()');
  expect(said({ message: 'No', code: 'SOMETHING_ELSE' })).toBe('No');
});
