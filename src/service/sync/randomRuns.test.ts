import { expect, it } from 'vitest';
import { playRandomRun } from './testing/randomRun.ts';

/** Of each sort. `SYNC_RUNS=1000` looks further. */
const RUNS = Number(process.env.SYNC_RUNS ?? 20);
const runs = Array.from({ length: RUNS }, (_, index) =>
  [false, true].map((sharesFolders) => ({ seed: index + 1, sharesFolders })),
).flat();

it.each(runs)(
  'three devices agree and lose no text: seed $seed, sharing $sharesFolders',
  { timeout: 60_000 },
  async ({ seed, sharesFolders }) => {
    const { story, ...outcome } = await playRandomRun(seed, { sharesFolders });
    const [view] = outcome.views;
    expect(outcome, story.join('\n')).toEqual({ views: [view, view, view], lostLines: [], latePushes: 0 });
  },
);
