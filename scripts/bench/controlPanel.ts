// The control panel on years of notes and dictations.
import { mkdirSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { delay } from '../../src/shared/async/delay.ts';
import { COMMON_WORD, madeText, numbers, RARE_WORD } from '../../tests/data/madeText.ts';
import { startApplication } from '../../tests/desktop/application.ts';
import { launchOrvane, type Orvane, userDataOf } from '../../tests/desktop/orvane.ts';
import { startVirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import type { Figure } from './figure.ts';
import { isBrowser, megabytesOf, withDescendants, workOf } from './processes.ts';
import { fillDatabase } from './storage.ts';

const RUNS = 15;
const OPENINGS = 3;
const SETTLING_MS = 4000;
/**
 * The search figure waits for this long after the input and then takes it off again, so both uses
 * must keep the same value.
 */
const SEARCH_PAUSE_MS = 200;
const QUIET_MS = 20_000;

const time = (name: string, aim: number, values: number[]): Figure => ({ name, unit: 'ms', aim, values });

/**
 * Runs strictly one after another. `run` counts from 0, which callers use to pick another row or
 * word each time.
 */
export async function repeated(runs: number, measure: (run: number) => Promise<number>): Promise<number[]> {
  const values: number[] = [];
  for (let run = 0; run < runs; run++) values.push(await measure(run));
  return values;
}

/** From the last event of this type that `act` causes to the paint of the first frame in which `shows` holds. */
export async function untilPainted(
  panel: Page,
  type: string,
  shows: string,
  act: () => Promise<unknown>,
): Promise<number> {
  // The listener has to be in place before `act`, or a quick event would be missed. `void` keeps
  // evaluate from waiting for the promise, which can't resolve until `act` has run. Once `shows`
  // holds in an animation frame, the timeout puts the reading of the clock after that frame's
  // work. The time counts from the event's own timestamp, so the way from the test to the browser
  // is left out.
  await panel.evaluate(`void (window.painted = new Promise((resolve) => {
    addEventListener('${type}', ({ timeStamp }) => {
      const look = () => (${shows}) ? setTimeout(() => resolve(performance.now() - timeStamp)) : requestAnimationFrame(look);
      requestAnimationFrame(look);
    }, { capture: true, once: true });
  }))`);
  await act();
  return panel.evaluate<number>('window.painted');
}

/** Home's largest text is the summary of the day, which is drawn together with the history. */
const SUMMARY_PAINTED_AT = `new Promise((resolve) => new PerformanceObserver((entries) => {
  resolve(performance.timeOrigin + entries.getEntries().at(-1).startTime);
}).observe({ type: 'largest-contentful-paint', buffered: true }))`;

/** From the wish for the panel until it is on the screen and home is painted in it. Nobody watches its page meanwhile. */
export async function openPanel(orvane: Orvane): Promise<number> {
  await delay(SETTLING_MS);
  // Marks the end of the log, so that the wait below is met only by a line written after this
  // request.
  const from = orvane.log.length;
  startApplication(orvane.desktop);
  await orvane.waitFor('Control panel shown', from);
  const shownAt = Date.now();
  // The log line carries the milliseconds from the wish to the showing, and taking them off gives
  // the moment of the wish. The pattern finds the first such line in the whole log, so this fits
  // an Orvane whose panel has not been opened before, as both callers launch one.
  const askedAt = shownAt - Number(/Control panel shown \D+(\d+)/.exec(orvane.log)?.[1]);
  await delay(SETTLING_MS);
  const panel = await orvane.window('control-panel');
  await panel.getByText('This week', { exact: true }).waitFor();
  // The later of the two moments counts. With the wish at 9600, the panel shown at 10,000 and the
  // summary painted at 10,150, the result is 550. The paint can be read this late because the
  // observer asks for buffered entries, and adding timeOrigin puts it on the same clock as
  // Date.now().
  return Math.max(shownAt, await panel.evaluate<number>(SUMMARY_PAINTED_AT)) - askedAt;
}

/**
 * Needs the panel open and leaves it among the notes with "Old notes" unfolded, on which the
 * transcript step of the five-year figures builds.
 */
export async function noteFigures(orvane: Orvane, panel: Page): Promise<Figure[]> {
  const random = numbers(5);
  // 125 paragraphs of 400 make the 50 kB in the figure's name.
  const paragraphs = Array.from({ length: 125 }, () => madeText(random, 400));
  await orvane.bridge.saveNote('Long', paragraphs.join('\n\n'));
  await panel.getByRole('navigation').getByRole('button', { name: 'Notes' }).click();
  await panel.getByRole('textbox', { name: 'Note text' }).locator('p').first().click();
  // The condition `true` holds at once, so the first frame after each key counts.
  const keys = await repeated(100, () =>
    untilPainted(panel, 'keydown', 'true', () => panel.keyboard.press('a')),
  );

  await panel.getByRole('treeitem', { name: 'Old notes' }).click();
  const openings = await repeated(RUNS, async (run) => {
    // Passes over the first row and takes another note each time: rows 2 to 16 in 15 runs. The
    // row's title is read before the click and tells when the right note is shown.
    const row = panel.getByRole('treeitem', { name: 'Note: ' }).nth(run + 1);
    const shows = `document.querySelector('textarea')?.value === ${JSON.stringify(await row.getAttribute('title'))}`;
    return untilPainted(panel, 'click', shows, () => row.click());
  });
  // The 95th smallest of 100 times, at index 94. The figure gets this single value, so the median
  // printed for it is the value itself.
  const slowKey = keys.toSorted((one, other) => one - other)[94] ?? Number.NaN;
  return [
    time('Opening a note', 50, openings),
    time('Key to paint in a note of 50 kB, 95 of 100', 16, [slowKey]),
  ];
}

export async function searchFigure(panel: Page): Promise<Figure> {
  await panel.keyboard.press('Control+k');
  const values = await repeated(RUNS, async (run) => {
    // Changing between two words makes every fill a real change of the field. Even runs search for
    // the rare word and odd ones for the common one.
    const search = () => panel.getByRole('combobox').fill(run % 2 ? COMMON_WORD : RARE_WORD);
    // Until the pause is over the list is not yet busy, and the old results would pass for the new
    // ones. So no frame counts in the first 200 ms, and a paint at 230 ms is reported as 30.
    const shows = `performance.now() - timeStamp > ${SEARCH_PAUSE_MS} && !document.querySelector('[role=listbox][aria-busy=true]')`;
    return (await untilPainted(panel, 'input', shows, search)) - SEARCH_PAUSE_MS;
  });
  await panel.keyboard.press('Escape');
  return time('Command search, key to results less its pause', 50, values);
}

/**
 * Has to come last among the panel's figures, because it closes the window that the others work
 * in. The memory is read before that, the load after it.
 */
async function costFigures(orvane: Orvane): Promise<Figure[]> {
  const family = withDescendants(orvane.process.pid ?? 0);
  const memory = megabytesOf(family.filter(isBrowser));
  await orvane.bridge.windowClose();
  // The first quiet time lets the closing settle and the second is measured. 200 ms of work in
  // 20,000 ms are 1 % of one core.
  await delay(QUIET_MS);
  const before = workOf(family);
  await delay(QUIET_MS);
  const load = ((workOf(family) - before) / QUIET_MS) * 100;
  return [
    { name: 'Memory of the browser with the panel open', unit: 'MB', aim: 550, values: [memory] },
    { name: 'Load with the panel put away, of one core', unit: '%', aim: 1, values: [load] },
  ];
}

export async function controlPanelFigures(): Promise<Figure[]> {
  const desktop = await startVirtualDesktop({ sound: true });
  try {
    mkdirSync(userDataOf(desktop), { recursive: true });
    // Filled before the launch, so that the application starts on the full database.
    await fillDatabase(userDataOf(desktop));
    const storage = { notesOnboardingComplete: 'true', semanticReindexVersion: '2' };
    let orvane = await launchOrvane(desktop, { storage });
    // The made dictations are counted once, as real ones were when they were spoken
    await orvane.bridge.getHomeDigest({});
    const openings = await repeated(OPENINGS, async () => {
      await orvane.quit();
      orvane = await launchOrvane(desktop);
      return openPanel(orvane);
    });
    // The last of the openings has left its Orvane running with the panel on the screen, and the
    // figures below go on in it.
    const panel = await orvane.window('control-panel');
    const figures = [
      time('Opening the panel until home is painted', 600, openings),
      ...(await noteFigures(orvane, panel)),
      await searchFigure(panel),
      ...(await costFigures(orvane)),
    ];
    await orvane.quit();
    return figures;
  } finally {
    await desktop.stop();
  }
}
