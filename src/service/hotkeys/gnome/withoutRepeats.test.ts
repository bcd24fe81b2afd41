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
  ['two taps', [0, 1500], [0, 1500]],
  ['two quick taps', [0, 400], [0, 550]],
  ['a tap after a long hold', [...held(0, 2000), 2300], [0, 2450]],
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
