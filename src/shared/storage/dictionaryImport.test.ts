import { expect, test } from 'vitest';
import { boundDictionaryAdditions } from './dictionaryImport.ts';

test('takes what can be a word and refuses too long a list whole', () => {
  const long = 'x'.repeat(101);
  expect(boundDictionaryAdditions([' Ada ', '', ' ', 7, null, 'a\tb', long, `${long.slice(1)} `])).toEqual([
    ' Ada ',
    `${long.slice(1)} `,
  ]);
  expect(boundDictionaryAdditions('Ada')).toEqual([]);
  expect(boundDictionaryAdditions(Array(5000).fill('Ada'))).toHaveLength(5000);
  expect(() => boundDictionaryAdditions(Array(5001).fill(''))).toThrow('Import at most 5000 terms at a time');
});
