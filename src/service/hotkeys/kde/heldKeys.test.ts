/*
 * Drives createHeldKeys by a clock set by hand, to tell repeats from new presses before and after
 * it knows that releases are told.
 */
import { expect, test } from 'vitest';
import { createHeldKeys } from './heldKeys.ts';

test('a held key counts once, however long a busy desktop pauses its repeats', () => {
  let time = 0;
  const keys = createHeldKeys({ now: () => time });
  const pressAt = (seconds: number) => {
    time = seconds * 1000;
    return keys.press('F8');
  };
  // Who never tells a release may mean another press
  expect([pressAt(0), pressAt(0.6), pressAt(2)]).toEqual([true, false, true]);
  keys.release('F8');
  // The release has raised the limit from 1 to 10 seconds, so a pause of 3.3 still counts as held,
  // while 13.9 below does not.
  expect([pressAt(2.1), pressAt(2.7), pressAt(6)]).toEqual([true, false, false]);
  keys.release('F8');
  expect([pressAt(6.1), pressAt(20)]).toEqual([true, true]);
});

test('the first press counts once too, where releases are told', () => {
  let time = 0;
  const keys = createHeldKeys({ tellsReleases: true, now: () => time });
  const first = keys.press('F8');
  time = 3000;
  expect([first, keys.press('F8')]).toEqual([true, false]);
});
