/*
 * Checks that voices are chained across recordings by their fingerprints, here vectors of three
 * values.
 */
import { expect, test } from 'vitest';
import { returningVoices } from './returningVoices.ts';

const recording = (voices: Record<string, number[]>) =>
  new Map(Object.entries(voices).map(([cluster, values]) => [cluster, Float32Array.from(values)]));

test('a voice is followed through the recordings of a note, and a doubtful one stays apart', () => {
  const recordings = [
    recording({ ann: [1, 0, 0], bob: [0, 1, 0] }),
    recording({ bobAgain: [0.1, 1, 0], eve: [0, 0, 1], annOrBob: [1, 0.95, 0] }),
    recording({ eveAgain: [0, 0.1, 1] }),
  ];
  // With cosines of about 0.73 to ann and 0.69 to bob, annOrBob joins neither.
  expect(returningVoices(recordings)).toEqual([
    ['ann'],
    ['bob', 'bobAgain'],
    ['eve', 'eveAgain'],
    ['annOrBob'],
  ]);
});
