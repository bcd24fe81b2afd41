import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeWhisperModel } from '../../../../tests/servers/makeWhisperModel.ts';
import { knownWordsOf } from './knownWords.ts';

test('the words that a speech model knows by itself are read from its file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-words-'));
  const [model, other] = [join(folder, 'model.bin'), join(folder, 'other.bin')];
  writeFileSync(model, makeWhisperModel('Ask the Brannigan 7'));
  writeFileSync(other, 'no model');
  expect([...(await knownWordsOf(model))]).toEqual(['Ask', 'the', 'Brannigan']);
  expect((await knownWordsOf(other)).size).toBe(0);
  rmSync(folder, { recursive: true });
});
