/*
 * Checks which stretches of the original texts a query marks, first as a whole phrase, then by its
 * words, and that case folding leaves their positions right.
 */
import { expect, test } from 'vitest';
import { findText } from './findText.ts';

const TALK = [
  'What do the boards cost, and what does the oak cost?',
  'Mei said that the oak is the dearer one, the others are the same.',
  'Then the van brings the rest.',
];

test.each([
  ['the oak', ['the oak', 'the oak']],
  ['what did mei say about the oak', ['What', 'what', 'oak', 'Mei', 'oak']],
  ['van rest', ['van', 'rest']],
  ['va oa', ['oa', 'oa', 'va']],
  ['forty for', []],
  ['dearer the', ['dearer']],
])('%j is marked as it was typed, else by its words but for those that stand everywhere', (query, marked) => {
  // "the" stands eight times, more than the larger of 3 and the two hits of "what", so it drops
  // out. "va oa" has no word of four letters, so beginnings of words count too.
  const found = findText(TALK, query);
  expect(found.map(({ text, index, length }) => TALK[text]?.slice(index, index + length))).toEqual(marked);
});

test.each([
  ['istanbul', 'İstanbul'],
  ['İstanbul', 'İstanbul'],
  ['ışık', 'IŞIK'],
])('"%s" is found where "%s" stands', (query, text) => {
  // Lowercasing "İ" makes it two code units, yet the length must be that of the original text.
  expect(findText([text], query)).toEqual([{ text: 0, index: 0, length: text.length }]);
});
