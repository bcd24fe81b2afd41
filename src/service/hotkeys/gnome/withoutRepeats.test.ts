import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { withoutRepeats } from './withoutRepeats.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** When GNOME runs the command for a key that goes down at `from` and is let go at `to`. */
const held = (from: number, to: number): number[] => {
  const runs = [from];
  for (let repeat = from + 500; repeat < to; repeat += 30) runs.push(repeat);
  return runs;
};

test.each([
  ['a tap', held(0, 80), [0]],
  ['a key that is held', held(0, 2000), [0]],
  ['a held key whose repeats begin late', held(0, 2000).filter((run) => run === 0 || run > 1500), [0]],
  ['a held key whose repeats pause', held(0, 9000).filter((run) => run < 1000 || run > 3500), [0]],
  ['a held key on a busy machine', [0, 390, 410, 690, 1090, 1120, 1430, 1590, 2300, 2440], [0]],
  ['two taps', [0, 2500], [0, 2500]],
  ['two quick taps', [0, 400], [0, 700]],
  ['a tap after a long hold', [...held(0, 2000), 3000], [0, 3750]],
])('%s', (_, runs, expected) => {
  const pressed: number[] = [];
  const start = performance.now();
  const now = () => performance.now() - start;
  const run = withoutRepeats(() => pressed.push(now()));
  for (const at of runs) {
    vi.advanceTimersByTime(at - now());
    run();
  }
  vi.advanceTimersByTime(1000);
  expect(pressed).toEqual(expected);
});
