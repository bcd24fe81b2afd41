import { expect, test } from 'vitest';
import { like, voice } from '../../service/speakers/testing/madeVectors.ts';
import { tellVoices } from './tellVoices.ts';

const [ana, ben] = [voice(0), voice(1)];
/** Of a voice between Ana's and Ben's. */
const cleo = like(ana, 0.7, 2);
const says = (vector: Float32Array, seconds: number) => ({ vector, seconds });

test.each([
  [
    'a short answer goes to the voice that it is most like, though it is like no other piece',
    [says(ana, 4), says(ben, 5), says(like(ana, 0.5, 3), 0.6), says(ana, 3), says(like(ben, 0.5, 4), 0.8)],
    {},
    [0, 1, 0, 0, 1],
  ],
  [
    'one voice in two moods stays one, two that resemble each other stay two',
    [says(ana, 5), says(like(ana, 0.8, 3), 5), says(cleo, 5), says(ben, 4)],
    {},
    [0, 0, 1, 2],
  ],
  ['a cough is nobody', [says(ana, 5), says(voice(5), 2), says(ana, 5)], {}, [0, 0, 0]],
  [
    'as many as are expected: fewer',
    [says(ana, 5), says(cleo, 5), says(ben, 4)],
    { numSpeakers: 2 },
    [0, 0, 1],
  ],
  [
    'as many as are expected: more',
    [says(ana, 5), says(like(ana, 0.9, 3), 5), says(ana, 4), says(ben, 4)],
    { numSpeakers: 3 },
    [0, 1, 0, 2],
  ],
  ['a higher threshold joins more', [says(ana, 5), says(cleo, 5)], { threshold: 0.4 }, [0, 0]],
  ['two words are one voice', [says(ana, 0.5), says(ben, 0.4)], {}, [0, 0]],
  ['silence has none', [], {}, []],
])('%s', (_name, prints, options, expected) => {
  const voices = tellVoices(prints, options);
  const order = [...new Set(voices)];
  expect(voices.map((each) => order.indexOf(each))).toEqual(expected);
});
