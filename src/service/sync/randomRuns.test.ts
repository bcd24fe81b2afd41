import { expect, it } from 'vitest';
import { type Company, playRandomRun } from './testing/randomRun.ts';

/** Of each sort. `SYNC_RUNS=1000` looks further. */
const RUNS = Number(process.env.SYNC_RUNS ?? 15);
/** These found faults in moves between folders and spaces. */
const HARD_SEEDS: Record<Company, number[]> = {
  alone: [],
  rejoining: [201],
  sharing: [52, 61, 108, 258, 435],
  team: [
    17, 73, 418, 430, 505, 518, 755, 2169, 2180, 2238, 40262, 50003, 60023, 95047, 110185, 130046, 2710339,
    2720310,
  ],
  minutes: [71, 140, 271, 347, 610, 677, 869, 7060, 60011, 80236, 90024, 624, 9400066],
  secrets: [
    18, 32, 190, 294, 40291, 80306, 80347, 95050, 120070, 130231, 130235, 200149, 200261, 300315, 300808,
    300938, 400528, 500754, 2720008, 9500254, 9500282,
  ],
  guests: [13, 51, 253, 320, 338, 1700032, 2750022, 2750073, 9800209],
};

const runs = (['alone', 'rejoining', 'sharing', 'team', 'minutes', 'secrets', 'guests'] as const).flatMap(
  (company) => {
    const seeds = new Set([...Array.from({ length: RUNS }, (_, index) => index + 1), ...HARD_SEEDS[company]]);
    return [...seeds].map((seed) => ({ seed, company }));
  },
);

it.each(runs)('devices agree and lose no text: $company, seed $seed', async (run) => {
  const { story, ...outcome } = await playRandomRun(run.seed, run.company);
  expect(outcome, story.join('\n')).toEqual({
    views: outcome.views.map(() => outcome.views[0]),
    teamViews: outcome.teamViews.map(() => outcome.teamViews[0]),
    lostLines: [],
    linesOutOfReach: [],
    linesTwice: [],
    givenAway: [],
    outlivedLines: [],
    latePushes: 0,
  });
});
