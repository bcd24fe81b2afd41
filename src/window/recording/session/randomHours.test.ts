import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { playHour } from '../../../../tests/hours/playHour.ts';

/** `DICTATION_HOURS=300` looks further, and `DICTATION_HOURS_FROM=5000` at others. */
const HOURS = Number(process.env.DICTATION_HOURS ?? 10);
const FROM = Number(process.env.DICTATION_HOURS_FROM ?? 1);
/** These found texts that were tried again in the wrong order. */
const HARD_SEEDS = [15, 98, 5108];

// The engine loads these at its first dictation, while the clock goes on
beforeAll(() =>
  Promise.all([import('../reasoning/reasoningStep.ts'), import('../../reasoning/reasoning.ts')]),
);
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([...new Set([...Array.from({ length: HOURS }, (_, index) => FROM + index), ...HARD_SEEDS])])(
  'every text arrives, or its user knows that it is missing: hour %i',
  async (seed) => {
    const { faults, story } = await playHour(seed);
    expect(faults, story.join('\n')).toEqual([]);
  },
);
