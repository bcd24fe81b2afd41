import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchWake } from './wakeWatch.ts';

let slept = 0;
const clocks = { wall: () => performance.now() + slept, steady: () => performance.now() };

beforeEach(() => {
  slept = 0;
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

it('tells of waking at once, and again when the graphics card has settled', () => {
  const [onWake, rewarm] = [vi.fn(), vi.fn()];
  const watch = watchWake({ onWake, rewarm }, clocks);
  const told = () => [onWake.mock.calls.length, rewarm.mock.calls.length];
  slept += 60_000;
  vi.advanceTimersByTime(7900);
  expect(told()).toEqual([1, 0]);
  vi.advanceTimersByTime(200);
  expect(told()).toEqual([1, 1]);

  slept += 2000; // somebody set the clock
  vi.advanceTimersByTime(60_000);
  expect(told()).toEqual([1, 1]);

  slept += 60_000;
  vi.advanceTimersByTime(2500);
  watch.stop();
  vi.advanceTimersByTime(60_000);
  expect(told()).toEqual([2, 1]);
});
