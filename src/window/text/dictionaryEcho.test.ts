import { expect, test } from 'vitest';
import {
  analyzeDictionaryPromptFragment,
  matchesDictionaryPrompt,
  payloadSendsDictionaryBias,
} from './dictionaryEcho.ts';

const prompt = 'Postgres, Grafana, Kubernetes, on my way, testing';

test.each([
  ['postgres grafana kubernetes on my way testing', true],
  ['Postgres, Grafana, Kubernetes, on my way', true],
  ['Postgres, Grafana', false],
  ['Postgres, Grafana, Kubernetes, on my way, testing tomorrow', false],
  ['...', false],
])('"%s" echoes the whole prompt: %s', (text, isEcho) => {
  expect(matchesDictionaryPrompt(text, prompt)).toBe(isEcho);
});

test.each([
  ['a run of three entries', 'Postgres, Grafana, Kubernetes', true],
  ['a run that ends within an entry', 'Grafana, Kubernetes, on my', true],
  ['a run of two entries', 'my way, testing', false],
  ['another order', 'Kubernetes, Postgres, Grafana', false],
  ['a hanging separator', 'testing, ', true],
  ['a loop', 'testing testing testing', true],
  ['a word said twice', 'testing, testing', false],
  ['speech made of dictionary words', 'on my way', false],
  ['a loop of other words', 'go go go', false],
])('%s, "%s", is a piece of the prompt: %s', (_name, text, isPromptFragment) => {
  expect(analyzeDictionaryPromptFragment(text, prompt).isPromptFragment).toBe(isPromptFragment);
});

test('the analysis counts the words', () => {
  expect(analyzeDictionaryPromptFragment('testing, Testing now', prompt)).toEqual({
    isPromptFragment: false,
    hasRepeatedWords: true,
    uniqueWordCount: 2,
  });
  expect(analyzeDictionaryPromptFragment('testing', null)).toEqual({
    isPromptFragment: false,
    hasRepeatedWords: false,
    uniqueWordCount: 0,
  });
});

test('a request without dictionary words cannot be echoed', () => {
  expect(payloadSendsDictionaryBias({ prompt: ' ', contextBias: [], keyterms: [] })).toBe(false);
  for (const payload of [{ prompt: 'a' }, { contextBias: ['a'] }, { keyterms: ['a'] }]) {
    expect(payloadSendsDictionaryBias(payload)).toBe(true);
  }
});
