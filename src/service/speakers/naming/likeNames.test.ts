import { expect, it } from 'vitest';
import { completesName } from './likeNames.ts';

it.each([
  ['Ann Lee', 'Ann', true],
  ['Ann Lee', 'A. Lee', true],
  ['Anna-Lena Berg', 'Anna-Lena', true],
  ['José Lima', 'Jose', true],
  ['佐藤文子', '文子', true],
  ['अंकित शर्मा', 'अंकित', true],
  ['Ann', 'Ann Lee', false],
  ['Annika Holm', 'Ann', false],
  ['Ann Berg', 'Ann L.', false],
  ['Ann Lee', '?', false],
])('%s completes %s: %s', (name, known, isComplete) => {
  expect(completesName(name, known)).toBe(isComplete);
});
