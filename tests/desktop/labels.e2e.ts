/*
 * Drives note labels in the control panel by pointer and keys, and checks the outcome in the page
 * and in the database. The tests share one desktop and one home and run in order: the label "Fenn"
 * that the first one teaches is what the next two count on. Suggestions, rejections and
 * confirmations are read from the table of links by states, while the recorder and a small
 * recogniser stand behind the one test with a meeting that ends. The application is started again
 * halfway, so the variables for it, its window and its hands are reassigned.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { makeLivedInHome } from '../data/livedInHome.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { type Hands, handsOn } from './hands.ts';
import { meetingRecorderIn } from './meetingRecorder.ts';
import { launchOrvane, type Orvane, userDataOf } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * Participants are stored as JSON text, so the same string serves the bridge call and the plain
 * SQL update.
 */
const IDA = JSON.stringify([{ email: 'ida@fenn.example', displayName: 'Ida Fenn' }]);

let desktop: VirtualDesktop;
let orvane: Orvane;
let panel: Page;
let hands: Hands;
/** Six meetings with Ida, the oldest first. */
const visits: number[] = [];

const inHome = (...names: string[]) => join(desktop.home, ...names);
const button = (name: string | RegExp) => panel.getByRole('button', { name }).first();
const row = (name: string | RegExp) => panel.getByRole('treeitem', { name }).first();
/**
 * Keys sent through hands land wherever the focus is, so the tests wait for this before they type.
 */
const hasFocus = (part: Locator) =>
  expect.poll(() => part.evaluate((element) => element === document.activeElement)).toBe(true);

/** A word for each note's link to the label "Fenn". */
const states = (noteIds: number[]) =>
  noteIds.map((noteId) => {
    // A link that is applied but has no confirmation time reads as 'auto', which tells the
    // classifier's own work from what the user did. A note without a link to Fenn gives no row,
    // and so 'none'.
    const sql = `SELECT iif(state = 'applied' AND confirmed_at IS NULL, 'auto', state) AS state
      FROM note_labels JOIN labels ON labels.id = label_id WHERE name = 'Fenn' AND note_id = ?`;
    return orvane.rows<{ state: string }>(sql, noteId)[0]?.state ?? 'none';
  });
/**
 * Polls, since links may change some time after the click or key. The wanted words stand in the
 * order of the note ids.
 */
const become = (noteIds: number[], ...wanted: string[]) => expect.poll(() => states(noteIds)).toEqual(wanted);

/**
 * Called again after a quit. It replaces orvane, panel and hands together, and the small helpers
 * above read those variables at each call, so they find the new window by themselves.
 */
async function start(): Promise<void> {
  orvane = await launchOrvane(desktop, {
    panel: true,
    env: { ORVANE_RESOURCES: inHome('resources'), ORVANE_CACHE_ROOT: inHome('models') },
    storage: { notesOnboardingComplete: 'true' },
    settings: {
      meetingTranscriptionMode: 'local',
      meetingLocalTranscriptionProvider: 'whisper',
      meetingWhisperModel: 'base',
    },
  });
  panel = await orvane.window('control-panel');
  hands = handsOn(desktop, await desktop.window('orvane-control-panel'));
  await hands.click(panel.getByRole('navigation').getByRole('button', { name: 'Notes' }));
}

/**
 * If the bridge returns no note, the id becomes NaN, and the checks on it fail later rather than
 * here.
 */
async function addNote(title: string, type: 'personal' | 'meeting'): Promise<number> {
  return Number((await orvane.bridge.saveNote(title, '', type)).note?.id);
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  // The home, the words to speak, the recogniser and the model file are all laid down before the
  // first launch.
  makeLivedInHome(userDataOf(desktop));
  await desktop.run('flite', [
    '-voice',
    'slt',
    '-t',
    'I will send the letter tomorrow.',
    '-o',
    inHome('words.wav'),
  ]);
  await installSmallRecogniser(inHome('resources'));
  mkdirSync(inHome('models', 'whisper-models'), { recursive: true });
  // Its folder lies under the cache root that start hands over, and its name fits the model 'base'
  // chosen there. The file is empty, so nothing in these tests may depend on what a model holds.
  writeFileSync(inHome('models', 'whisper-models', 'ggml-base.bin'), '');
  await start();
  // Weeks are added in order, so visits[0] is week 1 and visits[5] is week 6. The tests pick their
  // notes by that position.
  for (let week = 1; week <= 6; week++) {
    const id = await addNote(`Timber delivery ${week}`, 'meeting');
    await orvane.bridge.updateNote(id, { participants: IDA });
    visits.push(id);
  }
});
// When the setup breaks off early these may still be undefined, and the question marks keep that
// first error from being buried under another.
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

it('a label is made and taught, and its suggestions are reviewed by keys and undone', async () => {
  await hands.click(button('New label'));
  await hasFocus(panel.getByRole('textbox', { name: 'New label' }));
  await hands.type('Fenn\n');
  await panel.getByText('No notes carry Fenn yet.').waitFor();

  await row(/^Meetings/).click();
  // Three of the six meetings are labelled by hand. Ida is invited to all six, so the other three
  // are what the label can suggest.
  for (const week of [1, 2, 3])
    await panel.getByRole('checkbox', { name: `Select Timber delivery ${week}` }).check();
  await button('Add label').click();
  await hasFocus(panel.getByRole('combobox'));
  await hands.type('fen\n');
  // Weeks 4 to 6 turned round to 6, 5, 4, the order in which the review offers them. The single
  // 'n' below therefore has to reject week 6, the first of the list.
  const asked = visits.slice(3).reverse();
  await become(asked, 'suggested', 'suggested', 'suggested');

  await row('Fenn, 3 notes, 3 suggestions to review').click();
  await button('Review 3 suggestions').click();
  await panel.getByText('Ida Fenn was invited · 3 of 3 notes with this are Fenn').waitFor();
  await hasFocus(panel.getByRole('region', { name: 'Review suggestions' }));
  await hands.keys('n');
  await become(asked, 'rejected', 'suggested', 'suggested');
  await hands.keys('ctrl+z');
  await become(asked, 'suggested', 'suggested', 'suggested');
  await panel.getByText('0 of 3 done').waitFor();
  // One key for each suggestion. Typed in one go, they also show that the review moves on by
  // itself after an answer.
  await hands.type('yyy');
  await become(asked, 'applied', 'applied', 'applied');
  await panel.getByText('All caught up').waitFor();
  await hands.keys('Escape');
  // Three labelled by hand and three accepted make six.
  await panel.getByRole('tab', { name: 'Labeled 6' }).waitFor();
});

it('a meeting gets its label after it ends, and stays without it once the user has taken it off', async () => {
  const meeting = await addNote('Timber delivery 7', 'meeting');
  // As the calendar writes them: nothing but the end of the meeting sets the classifier off
  orvane.rows('UPDATE notes SET participants = ? WHERE id = ? RETURNING id', IDA, meeting);
  const recorder = await meetingRecorderIn(await orvane.window('pill'));
  await recorder.start(meeting);
  await desktop.speak(inHome('words.wav'));
  await recorder.stop();
  // Not 'applied': the label came without the user's confirmation.
  await become([meeting], 'auto');

  await button(/Timber delivery 7\s*auto/).click();
  await button('Remove Fenn').click();
  await become([meeting], 'rejected');

  // After a fresh start the rejection can only come from what was stored, not from the memory of
  // the running program.
  await orvane.quit();
  await start();
  await row(/^Fenn/).click();
  // A new search is the moment at which the meeting could be offered again, as Ida is among its
  // participants too.
  await button('Find more').click();
  await panel.getByText('No new notes for Fenn yet').waitFor();
  expect(states([...visits, meeting])).toEqual([...visits.map(() => 'applied'), 'rejected']);
});

it('a note is dropped on a label, taken off with others, and brought back', async () => {
  const note = await addNote('Timber prices', 'personal');
  // A click on an open folder would close it and hide the note that is to be dragged.
  if ((await row(/^Personal/).getAttribute('aria-expanded')) === 'false') await row(/^Personal/).click();
  await hands.drag(row('Timber prices'), row(/^Fenn/), () => row(/^Fenn/).getByText('Add label').waitFor());
  await become([note], 'applied');

  await row(/^Fenn/).click();
  await panel.getByRole('textbox', { name: 'Search in Fenn' }).fill('prices');
  // Seven are the six visits and the note just dropped. The rejected meeting is not counted.
  await panel.getByText('1 of 7 meetings').waitFor();
  await button('Edit').click();
  await button('Select all 1').click();
  await button('Remove label').click();
  await become([note], 'rejected');
  await panel.getByText('Removed Fenn from 1 note').waitFor();
  // An earlier notice may still offer its own undo, so the last one is taken.
  await panel.getByRole('button', { name: 'Undo' }).last().click();
  await become([note], 'applied');
  await panel.getByRole('checkbox', { name: 'Select Timber prices' }).waitFor();
});

it('a label is made from the calendar, renamed in the tree and merged into another', async () => {
  await button('Settings').click();
  await panel
    .getByRole('region', { name: 'Settings' })
    .getByRole('button', { name: /^Notes/ })
    .click();
  await button('Start from your calendar').click();
  await button('Create Northlight from northlight.example').click();
  await panel.getByText('Created. 3 meetings to review.').waitFor();
  await panel.keyboard.press('Escape');
  // The second Escape is meant for the settings behind the dialog, so the dialog has to be gone
  // first. Afterwards the focus is back on the button that opened them.
  await panel.getByRole('dialog', { name: 'Start from your calendar' }).waitFor({ state: 'detached' });
  await panel.keyboard.press('Escape');
  await hasFocus(button('Settings'));

  await row(/^Northlight,/).press('F2');
  await hasFocus(panel.getByRole('textbox', { name: 'Rename' }));
  await hands.type('Oak\n');
  await row(/^Oak,/).hover();
  await button('Actions for Oak').click();
  await panel.getByRole('menuitem', { name: 'Merge into' }).click();
  await panel.getByRole('menuitem', { name: 'Suppliers' }).press('Enter');
  await panel.getByRole('alertdialog').getByRole('button', { name: 'Merge' }).click();
  // The three meetings to review belonged to the label that was merged away. The count on the row
  // shows where they ended up.
  await row('Suppliers, 1 note, 2 suggestions to review').waitFor();
});

it("a label's page keeps and moves notes, switches a signal off, and leads to an open action", async () => {
  await row(/^Harbour team/).click();
  await button('What it learns from').click();
  await panel.getByTitle('Counts. Click to switch it off.').first().click();
  await panel.getByTitle('Switched off. Click to count it again.').waitFor();

  await button('Edit').click();
  const openingDay = panel.getByRole('checkbox', { name: 'Select Opening day' });
  // Gives one row for each label applied to the note, so the single row expected below also rules
  // out a second label. SQLite answers the comparison with 1 or 0, hence isKept: 1.
  const stored = () =>
    orvane.rows(`
      SELECT confirmed_at IS NOT NULL AS isKept, folders.name FROM notes JOIN folders ON folders.id = folder_id
      JOIN note_labels ON note_id = notes.id AND state = 'applied' WHERE title = 'Opening day'`);
  await openingDay.click();
  await button('Move to folder').click();
  await panel.getByRole('menuitem', { name: 'Videos' }).click();
  // Moving the note clears the selection. Asking for the unticked box waits for that, as a click
  // too early would only untick it.
  await panel.getByRole('checkbox', { name: 'Select Opening day', checked: false }).click();
  await button('Keep').click();
  await expect.poll(stored).toEqual([{ isKept: 1, name: 'Videos' }]);

  await panel.getByRole('tab', { name: /^Open actions/ }).click();
  await panel.getByRole('checkbox', { name: /^Mark done: Draw the variant/ }).click();
  await panel.getByRole('tab', { name: 'Open actions 1' }).waitFor();
  await button('Open Kitchen for the Lindqvists at 00:54').click();
  await panel.getByRole('tab', { name: 'Transcript', selected: true }).waitFor();
});

it('a long list is narrowed to one day and paged through, and its label is deleted', async () => {
  // Day n lies n days before noon on 1 January 2020, so Day 2 is 30 December 2019. The 'utc'
  // modifier reads that noon as local time, which keeps each note on its own day in whatever time
  // zone the test runs.
  const ids = orvane
    .rows<{ id: number }>(`
      WITH RECURSIVE days (day) AS (SELECT 1 UNION ALL SELECT day + 1 FROM days WHERE day < 130)
      INSERT INTO notes (title, note_type, created_at, space_id)
      SELECT 'Day ' || day, 'meeting', datetime('2020-01-01 12:00', '-' || day || ' days', 'utc'),
        (SELECT space_id FROM notes LIMIT 1) FROM days RETURNING id`)
    .map(({ id }) => id);
  await orvane.bridge.applyLabel(ids, Number((await orvane.bridge.createLabel({ name: 'Diary' })).label?.id));
  await row('Diary, 130 notes').click();
  await button('Date range: All time').click();
  await panel.getByRole('menuitemradio', { name: 'Custom range' }).click();
  // Both ends get the same day, so the one match shows that the range includes its ends.
  for (const end of ['From', 'To']) await panel.getByLabel(end, { exact: true }).fill('2019-12-30');
  await panel.getByText('1 of 130 meetings').waitFor();
  // The dollar sign keeps Day 20 to Day 29 from matching.
  await button(/Day 2$/).waitFor();

  await button('Clear filters').click();
  await button(/Day 1$/).press('End');
  // The list grows as it is paged, so End is pressed anew on each try until the oldest note is
  // there.
  await expect.poll(() => panel.keyboard.press('End').then(() => button(/Day 130$/).count())).toBe(1);

  await row(/^Diary/).press('Delete');
  await panel.getByRole('alertdialog').getByText('The label comes off 130 notes.').waitFor();
  await button('Delete label').click();
  await row(/^Diary/).waitFor({ state: 'detached' });
  // Deleting the label takes away its links and leaves the notes.
  expect(orvane.rows("SELECT id FROM notes WHERE title LIKE 'Day %'")).toHaveLength(130);
});
