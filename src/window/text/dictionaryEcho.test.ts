/*
 * Checks when an answer counts as the dictionary prompt read back, and which requests could cause
 * that.
 */
import { expect, test } from 'vitest';
import { matchesDictionaryPrompt, payloadSendsDictionaryBias } from './dictionaryEcho.ts';

const prompt = 'Postgres, Grafana, Kubernetes, on my way, testing';

// The prompt has seven words. Six of them are enough (6/7 is over 0.7), two are not; with
// "tomorrow" only 7 of 8 heard words are shared, under 0.9.
test.each([
  ['postgres grafana kubernetes on my way testing', true],
  ['Postgres, Grafana, Kubernetes, on my way', true],
  ['Postgres, Grafana', false],
  ['Postgres, Grafana, Kubernetes, on my way, testing tomorrow', false],
  ['...', false],
])('"%s" echoes the whole prompt: %s', (text, isEcho) => {
  expect(matchesDictionaryPrompt(text, prompt)).toBe(isEcho);
});

test('a request without dictionary words cannot be echoed', () => {
  expect(payloadSendsDictionaryBias({ prompt: ' ', contextBias: [], keyterms: [] })).toBe(false);
  for (const payload of [{ prompt: 'a' }, { contextBias: ['a'] }, { keyterms: ['a'] }]) {
    expect(payloadSendsDictionaryBias(payload)).toBe(true);
  }
});
