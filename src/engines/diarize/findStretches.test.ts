import { expect, it } from 'vitest';
import { findStretches, type HearVoices } from './findStretches.ts';

const SECOND = 16_000;
const FRAME = 270;

/** Hears who speaks by the sound's level, and numbers the voices of each window in the order of their beginnings. */
const hear: HearVoices = async (window) => {
  const numbers: number[] = [];
  return Uint8Array.from({ length: Math.floor(window.length / FRAME) }, (_, frame) => {
    const level = Math.round((window[frame * FRAME] ?? 0) * 100);
    const people = [1, 2, 4].filter((person) => level & person);
    for (const person of people) if (!numbers.includes(person)) numbers.push(person);
    return people.reduce((voices, person) => voices | (1 << numbers.indexOf(person)), 0);
  });
};

it('follows a voice from window to window, and knows where it is alone', async () => {
  const samples = new Int16Array(22 * SECOND);
  const say = (person: number, from: number, to: number) => {
    for (let at = from * SECOND; at < to * SECOND; at++) samples[at] = (samples[at] ?? 0) + person * 328;
  };
  say(1, 1, 7);
  say(2, 6, 12);
  say(1, 13, 16);
  say(4, 17, 21);
  const stretches = await findStretches(samples, hear);
  const seconds = (at: number) => Math.round(at / SECOND);
  expect(
    stretches.map(({ start, end, alone }) => [
      [start, end].map(seconds),
      ...alone.map((piece) => piece.map(seconds)),
    ]),
  ).toEqual([
    [
      [1, 7],
      [1, 6],
    ],
    [
      [6, 12],
      [7, 12],
    ],
    [
      [13, 16],
      [13, 16],
    ],
    [
      [17, 21],
      [17, 21],
    ],
  ]);
  const [first, second, again] = stretches.map(({ voice }) => voice);
  expect([again === first, second === first]).toEqual([true, false]);
});
