import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchWake } from './wakeWatch.ts';

let slept = 0;
const clocks = { wall: () => performance.now() + slept, steady: () => performance.now() };

beforeEach(() => {
  slept = 0;
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

it('tells of waking once the computer has settled', () => {
  const onWake = vi.fn();
  const watch = watchWake(onWake, clocks);
  slept += 60_000;
  vi.advanceTimersByTime(7900);
  expect(onWake).not.toHaveBeenCalled();
  vi.advanceTimersByTime(200);
  expect(onWake).toHaveBeenCalledOnce();

  slept += 2000; // somebody set the clock
  vi.advanceTimersByTime(60_000);
  expect(onWake).toHaveBeenCalledOnce();

  slept += 60_000;
  vi.advanceTimersByTime(2500);
  watch.stop();
  vi.advanceTimersByTime(60_000);
  expect(onWake).toHaveBeenCalledOnce();
});
