import { expect, it } from 'vitest';
import { playRandomRun } from './testing/randomRun.ts';

/** Of each sort. `SYNC_RUNS=1000` looks further. */
const RUNS = Number(process.env.SYNC_RUNS ?? 20);
const runs = Array.from({ length: RUNS }, (_, index) =>
  [false, true].map((sharesFolders) => ({ seed: index + 1, sharesFolders })),
).flat();

/** These found faults in moves between spaces. */
const HARD_RUNS = [52, 61, 108, 258].map((seed) => ({ seed, sharesFolders: true }));

it.each([...runs, ...HARD_RUNS])(
  'three devices agree and lose no text: seed $seed, sharing $sharesFolders',
  { timeout: 60_000 },
  async ({ seed, sharesFolders }) => {
    const { story, ...outcome } = await playRandomRun(seed, { sharesFolders });
    const [view] = outcome.views;
    expect(outcome, story.join('\n')).toEqual({ views: [view, view, view], lostLines: [], latePushes: 0 });
  },
);
