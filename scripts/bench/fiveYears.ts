// What a user does all day, in a home of some weeks and in one of five years.
import { mkdirSync } from 'node:fs';
import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { makeDictations } from '../../tests/data/makeDictations.ts';
import { makeMeetings } from '../../tests/data/makeMeetings.ts';
import { makeNotes } from '../../tests/data/makeNotes.ts';
import { launchOrvane, userDataOf } from '../../tests/desktop/orvane.ts';
import { startVirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import { noteFigures, openPanel, repeated, searchFigure, untilPainted } from './controlPanel.ts';
import { type Figure, median } from './figure.ts';
import { longestHoldFigures } from './longestHolds.ts';
import { madeTranscript } from './longTranscript.ts';
import { readForSearch } from './storage.ts';

interface Home {
  notes: number;
  meetings: number;
  dictations: number;
  days: number;
  labels: number;
}

/** The same user, after a month and after five years. */
const SMALL: Home = { notes: 170, meetings: 25, dictations: 1000, days: 30, labels: 8 };
/**
 * About sixty times the small home, over sixty times the days. Dictations are equally dense in
 * both, one every 43.2 minutes, so the homes differ in how much has piled up and not in how busy a
 * day is.
 */
const LARGE: Home = { notes: 10_000, meetings: 1500, dictations: 60_000, days: 60 * 30, labels: 400 };
const DAY = 86_400_000;
const STARTS = 3;
const RUNS = 7;
const LONGEST_MEETING = 60;
const MEETINGS_A_LABEL = 150;
/** What the large home may take of the small one's time. Nobody feels the first of these milliseconds. */
const MOST_TIMES = 1.5;
const UNFELT_MS = 100;

/** Each for every so many meetings. */
function makeLabels(database: DatabaseManager, count: number): void {
  const meetings = database
    .sql<{ id: number }>("SELECT id FROM notes WHERE note_type = 'meeting' ORDER BY id")
    .all();
  for (let number = 0; number < count; number++) {
    const { label } = database.labels.createLabel({ name: `Label ${number + 1}` });
    // Label 1 gets meetings 0, 150, 300 and so on, and label 151 gets the same ones again. In the
    // large home that makes ten meetings for each label and two or three labels for each meeting.
    // In the small one each of the eight labels has a single meeting.
    const labelled = meetings.filter((_, index) => index % MEETINGS_A_LABEL === number % MEETINGS_A_LABEL);
    if (label)
      database.labelLinks.applyLabelToNotes(
        labelled.map(({ id }) => id),
        label.id,
      );
  }
}

function fill(userData: string, { notes, meetings, dictations, days, labels }: Home): void {
  mkdirSync(userData, { recursive: true });
  const database = new DatabaseManager({ userData, logger: silentLogger });
  makeNotes(database.importedNotes, notes);
  makeMeetings(database, meetings, LONGEST_MEETING, new Date(Date.now() - days * DAY));
  makeDictations(database, dictations, (days * DAY) / dictations);
  makeLabels(database, labels);
  readForSearch(database);
  // Closed before the caller launches the application on the same file.
  database.close();
}

/** The panel of the running application in such a home. */
async function open(home: Home) {
  // Each home has a desktop of its own, so the small and the large one can stay open side by side.
  const desktop = await startVirtualDesktop({ sound: true });
  fill(userDataOf(desktop), home);
  const orvane = await launchOrvane(desktop, { storage: { notesOnboardingComplete: 'true' } });
  // The made dictations and meetings are counted once, as real ones were when they came
  await orvane.bridge.getHomeDigest({});
  await orvane.bridge.getInsightsDigest({ range: 'month' });
  return { desktop, orvane };
}
type Open = Awaited<ReturnType<typeof open>>;

/**
 * Sets no aim, because that of the large home is worked out from what the small one took.
 */
const time = (name: string, values: number[]): Figure => ({ name, unit: 'ms', values });

async function start(home: Open): Promise<Figure> {
  const values = await repeated(STARTS, async () => {
    // The new application is written back into `home`, since the later steps take theirs from
    // there. It stays open with its panel after the last start.
    await home.orvane.quit();
    home.orvane = await launchOrvane(home.desktop);
    return openPanel(home.orvane);
  });
  return time('Opening the panel until home is painted', values);
}

async function insights({ orvane }: Open): Promise<Figure> {
  const panel = await orvane.window('control-panel');
  const goTo = (name: string) =>
    panel.getByRole('navigation').getByRole('button', { name, exact: true }).click();
  const values = await repeated(RUNS, async () => {
    // Leaves Insights first, so that there is something to draw again. This click is over before
    // untilPainted starts to listen, so only the one on Insights is timed.
    await goTo('Home');
    const shows = `document.querySelector('[role=tabpanel] .space-y-5')`;
    return untilPainted(panel, 'click', shows, () => goTo('Insights'));
  });
  return time('Insights', values);
}

async function transcript({ orvane }: Open): Promise<Figure> {
  const panel = await orvane.window('control-panel');
  // Beside those that the tree shows by now
  const folder = (await orvane.bridge.getFolders()).find(({ name }) => name === 'Old notes');
  // Goes into the folder that noteFigures has unfolded, so that its row can be clicked in the
  // tree.
  const { note } = await orvane.bridge.saveNote('Conference', '', 'personal', null, null, folder?.id);
  await orvane.bridge.updateNote(note?.id ?? 0, { transcript: madeTranscript() });
  const values = await repeated(RUNS, async () => {
    // Opens another note and waits for its text, so that turns still on the screen from the run
    // before can't end the measurement at once.
    await panel.getByRole('treeitem', { name: 'Note: ' }).nth(2).click();
    await panel.getByRole('textbox', { name: 'Note text' }).waitFor();
    return untilPainted(panel, 'click', `document.querySelector('.turn')`, () =>
      panel.getByRole('treeitem', { name: 'Conference' }).click(),
    );
  });
  return time('Opening a transcript of 5,000 turns', values);
}

/**
 * The order matters. `start` opens the panel that all later steps look up, and noteFigures unfolds
 * the folder in which `transcript` puts its note.
 */
const STEPS: ReadonlyArray<(home: Open) => Promise<Figure | Figure[]>> = [
  start,
  insights,
  async ({ orvane }) => noteFigures(orvane, await orvane.window('control-panel')),
  transcript,
  async ({ orvane }) => searchFigure(await orvane.window('control-panel')),
];

/** Each figure of the small home, and under it that of the large one, taken right after it. */
export async function fiveYearsFigures(): Promise<Figure[]> {
  const homes = [await open(SMALL), await open(LARGE)] as const;
  const figures: Figure[] = [];
  for (const step of STEPS) {
    // A step gives one figure or a list of them. Both become lists, in which the same place means
    // the same figure.
    const [small, large] = [[await step(homes[0])].flat(), [await step(homes[1])].flat()];
    // Takes off any aim that a shared measurement brought along, as the small home is only there
    // to be compared with.
    for (const [at, { aim: _, ...figure }] of small.entries()) {
      // A median of 120 ms gives the large home an aim of 180 ms. One of 40 ms would give 60, so
      // the unfelt 100 ms are used instead.
      const aim = Math.max(UNFELT_MS, Math.round(median(figure.values) * MOST_TIMES));
      figures.push(figure, { ...figure, name: '  after five years', aim, values: large[at]?.values ?? [] });
    }
  }
  // Both applications end before the longest holds are measured, so neither takes processor time
  // from them. The desktops stop only afterwards, because that measurement still needs the large
  // home's.
  for (const { orvane } of homes) await orvane.quit();
  figures.push(...(await longestHoldFigures(homes[1].desktop)));
  for (const { desktop } of homes) await desktop.stop();
  return figures;
}
