/*
 * Checks that a waiting timer gets its turn while long work awaits the end of a step.
 */
import { readFile } from 'node:fs';
import { expect, test } from 'vitest';
import { turnTaker } from './inTurns.ts';

test('others are heard after the first long step already, also where an event has begun it', async () => {
  // Inside a file callback Node runs immediates before timers, so a single `setImmediate` would
  // come back too early.
  const heard = await new Promise<boolean>((answer) =>
    readFile(import.meta.filename, async () => {
      const endStep = turnTaker();
      let isHeard = false;
      setTimeout(() => {
        isHeard = true;
      }, 1);
      // Blocks for 20 ms, past the limit of 15 ms below which `endStep` returns without yielding.
      for (const end = performance.now() + 20; performance.now() < end; );
      await endStep();
      answer(isHeard);
    }),
  );
  expect(heard).toBe(true);
});
