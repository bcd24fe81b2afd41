import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { realModels, realSpeech } from '../realModels.ts';
import { type RealDictation, realDictation } from './realDictation.ts';

const DICTIONARY =
  'Grafana Kubernetes Kvasir Zavrel Terraform Postgres Keycloak Ansible Vitest Playwright'.split(' ');

let dictation: RealDictation;
beforeAll(async () => {
  if (realModels) dictation = await realDictation({ customDictionary: DICTIONARY });
});
afterAll(() => dictation?.stop());

test.skipIf(!realModels || !realSpeech).each([
  ['sentences/02a.flac', /^Sounds good[.!]?$/],
  ['sounds/cough.flac', /^$/],
])('the real speech model hears in %s: %s', async (file, text) => {
  expect((await dictation.hear(join(String(realSpeech), file))).text).toMatch(text);
});
