/*
 * Plays key signals to bridgeSlip by a faked clock and compares what it passes on, each phase with
 * its milliseconds since the start. In the tables, keys marks the moment at which the keys of an
 * earlier text are heard.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bridgeSlip } from './bridgeSlip.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [
    'that repeats on is held, though a letter was let go of',
    'down 0, up 60, down 600, up 700',
    'down 0, down 600, up 700',
  ],
  ['that was only brushed is no dictation', 'down 0, up 60', 'down 0, slip 960'],
  [
    'that the keys of an earlier text have met is held until it is pressed again',
    'down 0, keys 20, up 30, down 2000, up 3000',
    'down 0, up 2000, down 2000, up 3000',
  ],
  ['for short words ends at once', 'down 0, up 300, down 400, up 700', 'down 0, up 300, down 400, up 700'],
])('a key %s', (_, signals, heard) => {
  const told: string[] = [];
  const start = performance.now();
  let keysAt = Number.NEGATIVE_INFINITY;
  const hear = bridgeSlip(
    (_hotkey, phase) => told.push(`${phase} ${performance.now() - start}`),
    () => performance.now() - keysAt < 100,
  );
  for (const [phase, at] of signals.split(', ').map((signal) => signal.split(' '))) {
    // A release at 60 is under 150 and waits 900 more, hence slip 960; a repeat at 600 clears that
    // wait.
    vi.advanceTimersByTime(start + Number(at) - performance.now());
    if (phase === 'keys') keysAt = performance.now();
    else hear(undefined, phase as 'down' | 'up');
  }
  // A wait that is still open tells its slip only now.
  vi.runAllTimers();
  expect(told.join(', ')).toBe(heard);
});
