import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { tellReleases } from './tellReleases.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Told = [at: number, phase: 'down' | 'up'];

/** What GNOME tells of keys that go down at `from`. Without a release it tells of no repeats after `to` either. */
const held = (from: number, to: number, isReleaseTold = true): Told[] => {
  const told: Told[] = [[from, 'down']];
  for (let repeat = from + 500; repeat < to; repeat += 30) told.push([repeat, 'down']);
  return isReleaseTold ? [...told, [to, 'up']] : told;
};

test.each<[string, keys: string, told: Told[], expected: Told[]]>([
  [
    'a held key',
    'F8',
    held(0, 5000),
    [
      [0, 'down'],
      [5000, 'up'],
    ],
  ],
  [
    'a held key beside which somebody types',
    'F8',
    [...held(0, 1000, false), [9000, 'up']],
    [
      [0, 'down'],
      [9000, 'up'],
    ],
  ],
  [
    'a tap that ended beside Shift, and the next one',
    'F8',
    [[0, 'down'], ...held(4000, 4080)],
    [
      [0, 'down'],
      [4000, 'up'],
      [4000, 'down'],
      [4080, 'up'],
    ],
  ],
  [
    'a chord whose modifier is let go first',
    'Control+F8',
    held(0, 3000, false),
    [
      [0, 'down'],
      [3740, 'up'],
    ],
  ],
  [
    'a short press of such a chord, after a long one',
    'Control+F8',
    [...held(0, 3000), ...held(5000, 5200, false)],
    [
      [0, 'down'],
      [3000, 'up'],
      [5000, 'down'],
      [7000, 'up'],
    ],
  ],
  [
    'a held chord on a keyboard without repeats',
    'Control+F8',
    [
      [0, 'down'],
      [9000, 'up'],
    ],
    [
      [0, 'down'],
      [9000, 'up'],
    ],
  ],
])('%s', (_, keys, told, expected) => {
  const heard: Told[] = [];
  const start = performance.now();
  const now = () => performance.now() - start;
  const hear = tellReleases(
    () => keys.includes('+'),
    (phase) => heard.push([now(), phase]),
  );
  for (const [at, phase] of told) {
    vi.advanceTimersByTime(at - now());
    hear(phase);
  }
  vi.advanceTimersByTime(10_000);
  expect(heard).toEqual(expected);
});
