/*
 * Measures how long the application takes until something shows in the corner of the screen where
 * its pill belongs, and how long a bare browser window takes for the same place. Both are timed
 * from outside, by taking pictures of that corner until it changes, so the values hold what a user
 * sees and not what the program reports. The corner must be still before each start, which is why
 * each run ends with a quit and a short wait.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { delay } from '../../src/shared/async/delay.ts';
import { WINDOW_SIZES } from '../../src/shared/windows/windowSizes.ts';
import { COMMON_SWITCHES } from '../../src/shell/chromium/browserProcess.ts';
import { findBrowser } from '../../src/shell/chromium/findBrowser.ts';
import { reply } from '../../src/shell/x11/server.ts';
import { type Figure, median } from './figure.ts';
import { quietMoment } from './quietMoment.ts';
import { makeSettings, type Stage } from './stage.ts';
import { fillDatabase } from './storage.ts';

const RUNS = 9;
/**
 * Reads the same from both ends, so it is found whether a pixel's bytes begin with red or with
 * blue.
 */
const MAGENTA = Buffer.from([255, 0, 255]);

/** The lower right corner of the screen, where the pill appears. */
async function corner({ server: { x, root } }: Stage): Promise<Buffer> {
  const screen = await reply<{ width: number; height: number }>((done) => x.GetGeometry(root, done));
  const { width, height } = WINDOW_SIZES.BASE;
  const place = [screen.width - width, screen.height - height, width, height] as const;
  // The format that the X protocol calls ZPixmap: the colour of each pixel in one piece, not
  // spread over bit planes.
  const wholePixels = 2;
  const { data } = await reply<{ data: Buffer }>((done) =>
    x.GetImage(wholePixels, root, ...place, 0xffffffff, done),
  );
  return data;
}

async function timeToPill(stage: Stage, configuration?: string): Promise<number> {
  await quietMoment();
  const empty = await corner(stage);
  const startedAt = performance.now();
  const application = stage.start(configuration);
  // The first pixel that differs ends the wait. A value can be late by one picture and the pause
  // of 2 ms.
  while ((await corner(stage)).equals(empty)) await delay(2);
  const milliseconds = performance.now() - startedAt;
  // The time is already taken. This only keeps the quit from meeting a program that is still
  // starting.
  await application.waitFor('Pill painted');
  await application.quit();
  await delay(300); // until its last picture is gone from the screen
  return milliseconds;
}

/** What the browser alone takes until an empty page is on the screen, in the pill's place. */
async function timeToBareWindow(stage: Stage): Promise<number> {
  await quietMoment();
  const { env, home } = stage.desktop;
  const switches = [
    `--user-data-dir=${join(home, 'bare-browser')}`,
    ...COMMON_SWITCHES,
    ...['--no-first-run', '--password-store=basic', '--host-resolver-rules=MAP * ~NOTFOUND'],
    ...['--window-size=400,300', '--window-position=9999,9999'],
    '--app=data:text/html,<body bgcolor=magenta>',
  ];
  const startedAt = performance.now();
  const browser = spawn(findBrowser(), switches, { env, stdio: 'ignore' });
  while (!(await corner(stage)).includes(MAGENTA)) {
    // A browser that has given up would never show its colour, and the loop would go on for ever.
    if (browser.exitCode !== null) throw new Error('The bare browser has ended');
    await delay(2);
  }
  const milliseconds = performance.now() - startedAt;
  browser.kill();
  // The next start uses the same profile folder, so the old process has to be gone first.
  await once(browser, 'exit');
  await delay(300);
  return milliseconds;
}

/** From the start of the program until the user sees the pill, with an empty database and with one of many years. */
export async function startToPill(stage: Stage): Promise<Figure[]> {
  const yearsOfUse = join(stage.desktop.home, 'years-of-use');
  fillDatabase(join(yearsOfUse, 'Orvane'));
  // Only this second folder gets its settings here. The desktop's own user is expected to have
  // them already.
  await makeSettings(stage, yearsOfUse);
  const empty: number[] = [];
  const more: number[] = [];
  const bare: number[] = [];
  await timeToBareWindow(stage); // it makes its profile, as the application has
  for (let run = 0; run < RUNS; run++) {
    const milliseconds = await timeToPill(stage);
    empty.push(milliseconds);
    bare.push(await timeToBareWindow(stage));
    // Compared with the start in the same round, so that a slow spell of the machine falls on
    // both: 620 after 580 gives 40. A value can be below zero.
    more.push((await timeToPill(stage, yearsOfUse)) - milliseconds);
  }
  // The last figure has a single value, the quotient of two medians: 780 ms against 650 ms would
  // be 1.2 and within the aim.
  return [
    { name: 'Start of the program to the pill on the screen', unit: 'ms', aim: 1000, values: empty },
    { name: 'The same, longer after years of use', unit: 'ms', aim: 100, values: more },
    { name: 'Start of a bare browser window', unit: 'ms', values: bare },
    {
      name: 'Start to the pill, against the bare window',
      unit: 'times',
      aim: 1.3,
      values: [median(empty) / median(bare)],
    },
  ];
}
