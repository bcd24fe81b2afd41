/*
 * Runs recorded and synthesized sound through the real speech model and checks the text that comes
 * out. One dictation, with its server, is shared by the tests and stopped at the end; without real
 * models they are skipped.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { realModels, realSpeech } from '../realModels.ts';
import { type RealDictation, realDictation } from './realDictation.ts';

const DICTIONARY =
  'Grafana Kubernetes Kvasir Zavrel Terraform Postgres Keycloak Ansible Vitest Playwright'.split(' ');

let dictation: RealDictation;
beforeAll(async () => {
  // Left unset without models, hence the optional call when stopping.
  if (realModels) dictation = await realDictation({ customDictionary: DICTIONARY });
});
afterAll(() => dictation?.stop());

test.skipIf(!realModels || !realSpeech).each([
  ['sentences/02a.flac', /^Sounds good[.!]?$/],
  ['sounds/cough.flac', /^$/],
])('the real speech model hears in %s: %s', async (file, text) => {
  // A cough must give an empty text, not a failure.
  expect((await dictation.hear(join(String(realSpeech), file))).text).toMatch(text);
});

test.skipIf(!realModels)(
  'the real speech model takes a list in which much is said again for no loop',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-list-'));
    const calls = ['one', 'two', 'three', 'four', 'five'].map((number) => `Call ${number}, no answer.`);
    const file = join(folder, 'list.wav');
    execFileSync('flite', ['-voice', 'rms', '-t', `${calls.join(' ')} Call six, they answered.`, '-o', file]);
    const { text } = await dictation.hear(file);
    rmSync(folder, { recursive: true });
    // Five near-identical sentences and a different sixth must all survive. Either a comma or a
    // full stop may part them.
    expect(text).toMatch(/^(Call \w+, no answer[,.] ){5}Call \w+, they answered.$/i);
  },
);
