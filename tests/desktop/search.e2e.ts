// Who looks for something that was said or written long ago finds the place where it stands.

import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { madeText, numbers } from '../data/madeText.ts';
import { type Hands, handsOn } from './hands.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let orvane: Orvane;
let panel: Page;
let hands: Hands;

/**
 * Every made paragraph draws on this one generator, for the transcript first and for the diary
 * after it.
 */
const random = numbers(3);
const paragraphs = (count: number) => Array.from({ length: count }, () => madeText(random, 200));

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  orvane = await launchOrvane(desktop, { panel: true, storage: { notesOnboardingComplete: 'true' } });
  panel = await orvane.window('control-panel');
  // This limit holds for the locators and waits of the panel. The polls of expect keep a limit of
  // their own.
  panel.setDefaultTimeout(15_000);
  hands = handsOn(desktop, await desktop.window('orvane-control-panel'));
  const { bridge } = orvane;
  const { note } = await bridge.saveNote('Weekly call', 'Ask about the boards.', 'meeting');
  // Of the 400 lines only the one at index 300 is fixed, so opening the meeting has to lead far
  // down its transcript. As 300 is even, its source is 'system', and its timestamp is 300 * 9 =
  // 2700.
  const lines = paragraphs(400).map((text, at) => ({
    text: at === 300 ? 'Northlight offers us forty boards for four thousand two hundred.' : text,
    source: at % 2 ? 'mic' : 'system',
    timestamp: at * 9,
  }));
  // The enhanced text holds none of the words that are searched for, so the row that the first
  // test expects can only come from the transcript.
  await bridge.updateNote(note?.id ?? 0, {
    transcript: JSON.stringify(lines),
    enhanced_content: 'We talked.',
  });
  // The paragraph at 20 is a decoy: "second flo" alone would match its "second flood" too, while
  // "on the second flo" matches only the paragraph at 240. That one also has a checkbox and bold
  // marks, which the found text must not show.
  const long = paragraphs(300)
    .with(20, 'The second flood was worse.')
    .with(240, '- [ ] The key lies with **Kowalczyk**, on the second floor.');
  await bridge.saveNote('Long diary', long.join('\n\n'));
  await bridge.saveNote('Mietvertrag', 'Ab Juli');
  await bridge.saveNote('Untitled Note', 'Sail loft\n\nAsk the rigger.');
  await bridge.saveTranscription('The plumber comes on Thursday.');
  // These are saved one after the other, behind the plumber's, so that 120 newer dictations stand
  // between it and the top of the list.
  for (let later = 0; later < 120; later++) await bridge.saveTranscription(`Dictation ${later}`);
});
// The application quits before the desktop that it runs on. The question marks cover a beforeAll
// that failed before it had set both.
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

/** Opens the first find, as its rows show it. */
async function find(words: string, row: string | RegExp): Promise<void> {
  await hands.keys('ctrl+k');
  // The keys go to whatever has the focus, so the words may only be typed once the search field is
  // there.
  await panel.getByRole('combobox').waitFor();
  await hands.type(words);
  // Return waits for the expected row, otherwise it could be pressed before the finds are listed.
  // The last test leaves this wait out on purpose.
  await panel.getByRole('option', { name: row }).first().waitFor();
  await hands.keys('Return');
}
/** The marked words that are in sight. */
const marked = () =>
  panel.evaluate<string[]>(`[...(CSS.highlights.get('found-current') ?? [])].filter((range) => {
    const { top, bottom } = range.getBoundingClientRect();
    return top > 0 && bottom < innerHeight;
  }).map(String)`);

it('opens a meeting at the words that were said in it', async () => {
  // The words come in another order than in the transcript, and "offered" stands there as
  // "offers", so comparing the query as one piece of text would find nothing.
  await find('offered boards northlight', /Weekly call.*Northlight offers us forty boards/);
  await panel.locator('mark[data-current]').waitFor();
  expect(await panel.locator('mark[data-current]').textContent()).toMatch(/Northlight|boards/);
  await hands.keys('Escape');
});

it('opens a long note at the words, marked, and Ctrl+F finds others to write on at', async () => {
  await find('kowalczyk', /Long diary.*The key lies with/);
  await expect.poll(marked).toEqual(['Kowalczyk']);
  await hands.keys('ctrl+f');
  // The search begins anew from the found place, and "1 of 1" below shows that the decoy with the
  // flood is not counted.
  await hands.type('on the second flo');
  await expect.poll(marked).toEqual(['on the second flo']);
  await panel.getByRole('search').getByText('1 of 1', { exact: true }).waitFor();
  await hands.keys('Escape');
  await expect.poll(marked).toEqual([]);
  // After Escape the keys write into the note again. The caret has to stand behind the whole word
  // "floor" and before its full stop, although the search ended at "flo"; only then does "second
  // floor left" come about.
  await hands.type(' left');
  await panel.getByRole('paragraph').filter({ hasText: 'second floor left' }).waitFor();
});

it('finds a word by its part, an unnamed note by its first words, and a dictation behind many others', async () => {
  // The stored title is "Untitled Note", so a row that begins with "Sail loft" has taken its name
  // from the content.
  await find('rigger', /^Sail loft/);
  await panel.getByRole('paragraph').filter({ hasText: 'Ask the rigger.' }).waitFor();
  await find('vertrag', 'Mietvertrag');
  await expect
    .poll(() => panel.getByRole('textbox', { name: 'Note title' }).inputValue())
    .toBe('Mietvertrag');
  await find('plumber', /The plumber comes/);
  // A row can be in the page and yet be scrolled out of view, so its box is compared with the
  // height of the window.
  const isInSight = () =>
    panel.getByText('The plumber comes on Thursday.').evaluate((row) => {
      const { top, bottom } = row.getBoundingClientRect();
      return top > 0 && bottom < innerHeight;
    });
  await expect.poll(isInSight).toBe(true);
  // The keys go on there
  const focused = panel.locator('[role=group]', { has: panel.locator(':focus') });
  await expect.poll(() => focused.innerText()).toContain('The plumber comes');
});

it('dictations that hold all words come before notes that hold some, and every one can be reached', async () => {
  // This note holds "parcel" and "code" but not "locker", while each of the eight dictations below
  // holds all three words. It therefore has to come last, although it is a note.
  await orvane.bridge.saveNote('Parcels', 'The parcel for Ana, and a code for the door.');
  for (let day = 1; day <= 8; day++)
    await orvane.bridge.saveTranscription(`The parcel locker has a new code on day ${day}.`);
  await hands.keys('ctrl+k');
  await panel.getByRole('combobox').waitFor();
  await hands.type('parcel locker code');
  const options = panel.getByRole('option');
  await expect.poll(() => options.allTextContents()).toHaveLength(7);
  expect(await options.first().textContent()).toContain('day 8');
  // Day 8 stands first, so five steps down lead to the sixth row, and Return there extends the
  // list from seven rows to nine: eight dictations and the note. The selection keeps the sixth
  // place, which now belongs to day 3 (8, 7, 6, 5, 4, 3).
  await hands.keys('Down', 'Down', 'Down', 'Down', 'Down', 'Return');
  await expect.poll(() => options.allTextContents()).toHaveLength(9);
  await panel.getByRole('option', { name: /day 3/, selected: true }).waitFor();
  expect(await options.last().textContent()).toContain('Parcels');
  await hands.keys('Escape');
});

it('whoever types on after Enter writes in the note that is found, however long that takes', async () => {
  await hands.keys('ctrl+k');
  await panel.getByRole('combobox').waitFor();
  // The line break is the Enter key, sent in one go with the text behind it and without waiting
  // for any find. What follows it must neither get lost nor end up in the search field, but be
  // added to "Ab Juli".
  await hands.type('mietvertrag\n, und die Kaution');
  const stored = () => orvane.rows("SELECT content FROM notes WHERE title = 'Mietvertrag'")[0];
  await expect.poll(stored).toEqual({ content: 'Ab Juli, und die Kaution' });
});
