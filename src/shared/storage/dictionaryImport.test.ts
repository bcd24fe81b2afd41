/*
 * Checks the three ways that words pass in and out of the dictionary: a list of additions, an
 * import with its report, and an export that the import must be able to read.
 */
import { expect, test } from 'vitest';
import {
  boundDictionaryAdditions,
  formatDictionaryExport,
  planDictionaryImport,
} from './dictionaryImport.ts';

test('takes what can be a word and refuses too long a list whole', () => {
  const long = 'x'.repeat(101);
  // The last entry has 101 characters, but 100 once trimmed, so it is kept, with its blank.
  expect(boundDictionaryAdditions([' Ada ', '', ' ', 7, null, 'a\tb', long, `${long.slice(1)} `])).toEqual([
    ' Ada ',
    `${long.slice(1)} `,
  ]);
  expect(boundDictionaryAdditions('Ada')).toEqual([]);
  expect(boundDictionaryAdditions(Array(5000).fill('Ada'))).toHaveLength(5000);
  // The length is tested before the filter, so even 5001 empty texts are refused.
  expect(() => boundDictionaryAdditions(Array(5001).fill(''))).toThrow('Import at most 5000 terms at a time');
});

test('plans an import from what a spreadsheet wrote, and says what it leaves out', () => {
  const text = `\uFEFFKubernetes, "Smith, John"jr\r\rORVANE,say "hi"\n "a ""b""\n${'x'.repeat(101)},a\tb\n${'y,'.repeat(1001)}`;
  expect(planDictionaryImport(text, [' Orvane', 7])).toEqual({
    terms: ['Kubernetes', 'Smith, Johnjr', 'say "hi"', 'a "b"'],
    duplicates: ['ORVANE'],
    invalid: [
      { line: 5, text: 'x'.repeat(60), reason: 'tooLong' },
      { line: 5, text: 'a b', reason: 'control' },
      { line: 6, text: 'y,'.repeat(30), reason: 'lineTooLong' },
    ],
    overLimit: 0,
  });
  const many = planDictionaryImport(Array.from({ length: 5003 }, (_, index) => `term ${index}`).join('\n'));
  expect([many.terms.length, many.overLimit]).toEqual([5000, 3]);
});

test('exports terms as an import reads them back', () => {
  const terms = ['plain', 'Smith, John', '"quoted"'];
  const { text, count } = formatDictionaryExport([...terms, 'two\nlines', ' ', 7]);
  expect([planDictionaryImport(text).terms, count]).toEqual([terms, 3]);
});
