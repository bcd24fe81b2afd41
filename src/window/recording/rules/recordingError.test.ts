import { expect, test } from 'vitest';
import type { Translate } from '../../../shared/translate.ts';
import { translateReason } from './recordingError.ts';

const t: Translate = (key, values = {}) => `${key.split('.').at(-1)}(${Object.values(values).join(', ')})`;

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
])('puts our own words of "%s" into the language of the user', (reason, expected) => {
  expect(translateReason(reason, t)).toBe(expected);
});
