// How long a click or a command keeps the service from all else, such as a dictation key.
import { fileURLToPath } from 'node:url';
import { delay } from '../../src/shared/async/delay.ts';
import { COMMON_WORD } from '../../tests/data/madeText.ts';
import { launchOrvane, type Orvane } from '../../tests/desktop/orvane.ts';
import type { VirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import type { Figure } from './figure.ts';

/**
 * Loaded by --import ahead of the service's program and in the same process. It is kept as a URL
 * because that option takes a module specifier.
 */
const WATCHER = new URL('./holdWatcher.mjs', import.meta.url).href;
const PROGRAM = fileURLToPath(new URL('../../dist/service/main.mjs', import.meta.url));
const COMMAND_LINE = fileURLToPath(new URL('../../resources/cli/orvane', import.meta.url));
const MOST_MS = 50;
const QUESTION = `when was ${COMMON_WORD} last said`;
const QUIET_MS = 3000;

/**
 * Shared by all the acts. The deletion of the folder fills in the deleted ids and the act after it
 * reads them, so those two have to keep their order.
 */
interface Scene {
  orvane: Orvane;
  labelId: number;
  folderId: number;
  noteId: number;
  deleted: number[];
}

const goTo =
  (name: string) =>
  async ({ orvane }: Scene) => {
    const panel = await orvane.window('control-panel');
    // Without exact, a button whose name only contains the word would match as well.
    await panel.getByRole('navigation').getByRole('button', { name, exact: true }).click();
  };
/**
 * The second 'sh' becomes $0 and the rest arrives as "$@", so a question with spaces stays one
 * argument. The output goes to a file in the home.
 */
const command =
  (...args: string[]) =>
  ({ orvane: { desktop } }: Scene) =>
    desktop.run('sh', ['-c', '"$@" >"$HOME/answer"', 'sh', COMMAND_LINE, ...args]);

/** One after another, in one home. */
const ACTS: Record<string, (scene: Scene) => Promise<unknown>> = {
  home: goTo('Home'),
  insights: goTo('Insights'),
  chat: goTo('Chat'),
  notes: goTo('Notes'),
  voices: goTo('Voices'),
  'a question to the search': ({ orvane }) => orvane.bridge.searchNoteList(QUESTION),
  'the same on the command line': command('notes', 'search', QUESTION),
  'a label on a note': ({ orvane, labelId, noteId }) => orvane.bridge.applyLabel([noteId], labelId),
  'a folder of 8,000 notes, deleted': async (scene) => {
    scene.deleted = (await scene.orvane.bridge.deleteFolder(scene.folderId)).noteIds ?? [];
  },
  'the same folder, brought back': ({ orvane, deleted }) => orvane.bridge.restoreNotes(deleted),
  'all notes on the command line': command('notes', 'list', '--limit', '20000'),
};

/** Waits until what an act has set off is over, too. */
async function longestHold(orvane: Orvane, act: () => Promise<unknown>): Promise<number> {
  // Only what is logged from here on counts for this act.
  const from = orvane.log.length;
  await act();
  // The -1 forces at least one wait of 3 s. After that the loop ends once a whole wait adds
  // nothing: a log that grows from 500 to 620 is waited for again, and one still at 620 is done.
  for (let length = -1; length !== orvane.log.length; await delay(QUIET_MS)) length = orvane.log.length;
  const holds = [...orvane.log.slice(from).matchAll(/Heard nobody for ([\d.]+) ms/g)];
  // The 0 is the answer when no hold was logged, where Math.max of nothing would be -Infinity.
  // Holds of 12.5 and 80 ms give 80.
  return Math.max(0, ...holds.map(([, ms]) => Number(ms)));
}

export async function longestHoldFigures(desktop: VirtualDesktop): Promise<Figure[]> {
  const orvane = await launchOrvane(desktop, {
    panel: true,
    command: [process.execPath, '--import', WATCHER, PROGRAM],
  });
  const folder = (await orvane.bridge.getFolders()).find(({ name }) => name === 'Old notes');
  const { items } = await orvane.bridge.getNotesPage({});
  const labels = await orvane.bridge.getLabels();
  const scene = {
    orvane,
    folderId: folder?.id ?? 0,
    noteId: items[0]?.id ?? 0,
    labelId: labels[0]?.id ?? 0,
    deleted: [],
  };
  const figures: Figure[] = [];
  // Entries come in the order they are written above, and each act is awaited before the next,
  // because they all change the same home.
  for (const [name, act] of Object.entries(ACTS)) {
    const values = [await longestHold(orvane, () => act(scene))];
    figures.push({ name: `Service held by ${name}`, unit: 'ms', aim: MOST_MS, values });
  }
  await orvane.quit();
  return figures;
}
