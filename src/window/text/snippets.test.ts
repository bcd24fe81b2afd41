/*
 * Checks which spoken words count as snippet triggers and what text takes their place. Most tests
 * compare the whole expanded text, so untouched words, spaces and marks are covered too. The later
 * groups deal with marks heard behind a trigger, with the Turkish letters, and with triggers that
 * share a key.
 */
import { describe, expect, test } from 'vitest';
import { expandSnippets, findSnippetTriggerRanges, getDictionaryHintWords } from './snippets.ts';

/** A list of snippets from `{ trigger: replacement }`. */
const snippetsOf = (texts: Record<string, string>) =>
  Object.entries(texts).map(([trigger, replacement]) => ({ trigger, replacement }));

/**
 * `$&` would insert the match if the replacement were read as a pattern, and the `ask` beside it
 * would be expanded by a second pass. The blank trigger has to be ignored, while an empty
 * replacement deletes its trigger.
 */
const saved = snippetsOf({
  ask: '<ask>',
  'investor ask': '<long>',
  brb: 'be right back, ask $& later',
  'c++ (new)': '<c>',
  '  ': '<blank>',
  ty: '',
});

// Longer triggers are tried first, so `investor ask` beats `ask`; with two spaces it no longer
// matches, and only `ask` is replaced.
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

// The same full stop goes or stays by its surroundings: behind an address it is dropped at the
// very end but kept before "Thanks.", and behind a name it is dropped where the name stands alone.
// A question mark is not part of the match, so it stays.
test.each([
  ['Write to my mail.', 'Write to ada@example.com'],
  ['Write to my mail. Thanks.', 'Write to ada@example.com. Thanks.'],
  ['I work for my firm.', 'I work for Northlight Ltd.'],
  ['I work for my firm. You too.', 'I work for Northlight Ltd. You too.'],
  ['Thank you. My name.', 'Thank you. Ada Fenn'],
  ['Ask my name.', 'Ask Ada Fenn.'],
  ['Thank you, my signature.', 'Thank you, Best regards,\nAda Fenn'],
  ['Is it my name?', 'Is it Ada Fenn?'],
  ['Thank you.\n\nMy signature,', 'Thank you.\n\nBest regards,\nAda Fenn'],
  ['My greeting, I write to you.', 'Dear Sirs, I write to you.'],
  ['My name, my firm, and', 'Ada Fenn, Northlight Ltd., and'],
])('the mark that was heard in "%s" spoils no text', (text, expanded) => {
  const snippets = snippetsOf({
    'my mail': 'ada@example.com',
    'my firm': 'Northlight Ltd.',
    'my name': 'Ada Fenn',
    'my signature': 'Best regards,\nAda Fenn',
    'my greeting': 'Dear Sirs,',
  });
  expect(expandSnippets(text, snippets)).toBe(expanded);
});

describe('the Turkish I', () => {
  // A capital `I` can be read either way, so the trigger `IMZA` is stored under `imza` and `ımza`.
  // The trigger `ımza` has one key, which a spoken `IMZA` reaches through its dotless reading.
  test.each([
    ['İmza', ['imza', 'İmza', 'IMZA', 'İMZA', 'I\u0307mza'], ['ımza']],
    ['IMZA', ['imza', 'Imza', 'ımza', 'IMZA'], []],
    ['ımza', ['ımza', 'Imza', 'IMZA'], ['imza']],
  ])('the trigger %s is heard in %j, not in %j', (trigger, heard, others) => {
    const snippets = snippetsOf({ [trigger]: 'X' });
    for (const text of heard) expect(expandSnippets(text, snippets)).toBe('X');
    for (const text of others) {
      // The pattern ignores case and may match such a word, but no key fits, so the text stays and
      // no range is given.
      expect(expandSnippets(text, snippets)).toBe(text);
      expect(findSnippetTriggerRanges(text, snippets)).toEqual([]);
    }
  });

  test('a trigger that is spelled out wins over the other reading of an earlier one', () => {
    // `IMZA` would also claim `ımza`, but only if no other trigger has that key.
    expect(expandSnippets('ımza imza', snippetsOf({ IMZA: 'dotted', ımza: 'dotless' }))).toBe(
      'dotless dotted',
    );
  });
});

test('of two triggers that differ only in case the later one counts', () => {
  // Both triggers have the key `brb`, and the later entry overwrites the earlier one.
  expect(expandSnippets('brb', snippetsOf({ BRB: 'first', brb: 'second' }))).toBe('second');
});

test('ranges count in the text as it was spoken', () => {
  // `end` is exclusive, and the comma behind `ask` is not part of the range.
  expect(findSnippetTriggerRanges('Please ask, brb', saved)).toEqual([
    { start: 7, end: 10 },
    { start: 12, end: 15 },
  ]);
  expect(findSnippetTriggerRanges('ask', [])).toEqual([]);
});

test('dictionary words come first in the hints, then the triggers', () => {
  const snippets = snippetsOf({ brb: 'x', '': 'y' });
  // The empty trigger is left out.
  expect(getDictionaryHintWords({ customDictionary: ['Kubernetes'], snippets })).toEqual([
    'Kubernetes',
    'brb',
  ]);
});
