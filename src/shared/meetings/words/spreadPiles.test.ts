/*
 * Checks that words piled up behind a pause return to the unused sound before it, while words told
 * one by one stay.
 */
import { expect, it } from 'vitest';
import { spreadPiles } from './spreadPiles.ts';

/** "My idea is to ask her first." until second 3, and "My" behind a pause of five. */
const levels = Array.from({ length: 100 }, (_, frame) => (frame < 30 || frame >= 80 ? -20 : -90));
/**
 * A word ends where the next begins, so piled words have no length.
 */
const told = (...words: Array<[string, start: number]>) =>
  words.map(([word, start], index) => ({
    word,
    start,
    end: Math.min(start + 0.3, words[index + 1]?.[1] ?? Infinity),
  }));

// "is" ends at 1.8, which leaves 12 audible frames up to 3: four words take three each, two take
// six.
it.each([
  [
    'the rest of a sentence back to its sound',
    told(
      ['My', 0.5],
      ['idea', 0.9],
      ['is', 1.5],
      ['to', 8],
      ['ask', 8],
      ['her', 8],
      ['first.', 8.01],
      ['My', 8.2],
    ),
    [0.5, 0.9, 1.5, 1.8, 2.1, 2.4, 2.7, 8.2],
  ],
  [
    'its last two words, too',
    told(['My', 0.5], ['idea', 0.9], ['is', 1.5], ['to', 8], ['ask.', 8], ['My', 8.2]),
    [0.5, 0.9, 1.5, 1.8, 2.4, 8.2],
  ],
  ['and leaves single words', told(['My', 0.5], ['idea', 8], ['is', 8.3]), [0.5, 8, 8.3]],
])('brings %s', (_what, words, starts) => {
  expect(spreadPiles(words, levels).map(({ start }) => start)).toEqual(starts);
});
