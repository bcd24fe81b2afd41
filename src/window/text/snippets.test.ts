import { describe, expect, test } from 'vitest';
import { expandSnippets, findSnippetTriggerRanges, getDictionaryHintWords } from './snippets.ts';

/** A list of snippets from `{ trigger: replacement }`. */
const snippetsOf = (texts: Record<string, string>) =>
  Object.entries(texts).map(([trigger, replacement]) => ({ trigger, replacement }));

const saved = snippetsOf({
  ask: '<ask>',
  'investor ask': '<long>',
  brb: 'be right back, ask $& later',
  'c++ (new)': '<c>',
  '  ': '<blank>',
  ty: '',
});

test.each([
  ['the investor ask is clear', 'the <long> is clear'],
  ['I will ask', 'I will <ask>'],
  ['asks basket ask2', 'asks basket ask2'],
  ['(ask) #ask, Ask', '(<ask>) #<ask>, <ask>'],
  ['investor  ask', 'investor  <ask>'],
  ['BRB ty.', 'be right back, ask $& later .'],
  ['the c++ (new) one', 'the <c> one'],
  ['', ''],
])('"%s" becomes "%s"', (text, expanded) => {
  expect(expandSnippets(text, saved)).toBe(expanded);
});

describe('the Turkish I', () => {
  test.each([
    ['İmza', ['imza', 'İmza', 'IMZA', 'İMZA', 'I\u0307mza'], ['ımza']],
    ['IMZA', ['imza', 'Imza', 'ımza', 'IMZA'], []],
    ['ımza', ['ımza', 'Imza', 'IMZA'], ['imza']],
  ])('the trigger %s is heard in %j, not in %j', (trigger, heard, others) => {
    const snippets = snippetsOf({ [trigger]: 'X' });
    for (const text of heard) expect(expandSnippets(text, snippets)).toBe('X');
    for (const text of others) {
      expect(expandSnippets(text, snippets)).toBe(text);
      expect(findSnippetTriggerRanges(text, snippets)).toEqual([]);
    }
  });

  test('a trigger that is spelled out wins over the other reading of an earlier one', () => {
    expect(expandSnippets('ımza imza', snippetsOf({ IMZA: 'dotted', ımza: 'dotless' }))).toBe(
      'dotless dotted',
    );
  });
});

test('of two triggers that differ only in case the later one counts', () => {
  expect(expandSnippets('brb', snippetsOf({ BRB: 'first', brb: 'second' }))).toBe('second');
});

test('ranges count in the text as it was spoken', () => {
  expect(findSnippetTriggerRanges('Please ask, brb', saved)).toEqual([
    { start: 7, end: 10 },
    { start: 12, end: 15 },
  ]);
  expect(findSnippetTriggerRanges('ask', [])).toEqual([]);
});

test('dictionary words come first in the hints, then the triggers', () => {
  const snippets = snippetsOf({ brb: 'x', '': 'y' });
  expect(getDictionaryHintWords({ customDictionary: ['Kubernetes'], snippets })).toEqual([
    'Kubernetes',
    'brb',
  ]);
});
