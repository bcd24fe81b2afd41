import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Hands, handsOn } from './hands.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let orvane: Orvane;
let panel: Page;
let hands: Hands;

async function start(): Promise<void> {
  orvane = await launchOrvane(desktop, { panel: true });
  panel = await orvane.window('control-panel');
  panel.setDefaultTimeout(15_000);
  hands = handsOn(desktop, await desktop.window('Control Panel'));
  await hands.click(panel.getByRole('navigation').getByRole('button', { name: 'Notes' }));
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await start();
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

const button = (name: string) => panel.getByRole('button', { name, exact: true }).first();
const row = (name: string | RegExp) => panel.getByRole('treeitem', { name }).first();
const text = () => panel.getByRole('textbox', { name: 'Note text' });
const titleField = () => panel.getByRole('textbox', { name: 'Note title' });
const hasFocus = (field = text()) =>
  expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);

function stored(title: string) {
  const sql = `SELECT notes.id, content, folders.name AS folder, notes.deleted_at IS NOT NULL AS isDeleted
    FROM notes LEFT JOIN folders ON folders.id = folder_id WHERE title = ?`;
  return orvane.rows<{ id: number; content: string; folder: string; isDeleted: number }>(sql, title)[0];
}

async function openNewNote(title: string, content = ''): Promise<number> {
  const { note } = await orvane.bridge.saveNote(title, content);
  await hands.click(row(title));
  await expect.poll(() => titleField().inputValue()).toBe(title);
  await hands.click(text());
  await hasFocus();
  await hands.keys('ctrl+End');
  return Number(note?.id);
}

it('a note is written, moved, found, deleted and restored', async () => {
  await button('Get Started').waitFor();
  await hands.click(button('New note'));
  // It records from the start, and so opens on its transcript
  await hands.click(panel.getByRole('tab', { name: 'Your notes' }));
  await hands.click(titleField());
  await hands.keys('ctrl+a');
  await hands.type('Camping\n');
  await hasFocus();
  await hands.type('# Kit\n[ ] tent\n**two** stoves');
  await expect
    .poll(() => stored('Camping'))
    .toMatchObject({ content: '# Kit\n\n- [ ] tent\n- [ ] **two** stoves', folder: 'Personal' });

  await hands.click(button('New folder'));
  await hasFocus(panel.getByRole('textbox', { name: 'Folder name' }));
  await hands.type('Trips\n');
  await hands.drag(row('Camping'), row('Trips'), () =>
    row('Trips').and(panel.locator('[data-drop]')).waitFor(),
  );
  await expect.poll(() => stored('Camping')?.folder).toBe('Trips');
  await panel.getByText('Moved “Camping” to Trips').waitFor();

  await hands.click(panel.getByRole('navigation').getByRole('button', { name: 'Home' }));
  await hands.keys('ctrl+k');
  await hasFocus(panel.getByRole('combobox'));
  await hands.type('stoves\n');
  await expect.poll(() => titleField().inputValue()).toBe('Camping');

  await hands.click(row('Camping'));
  await hands.keys('Delete');
  await hands.click(row('Recently deleted, 1 note'));
  expect(stored('Camping')?.isDeleted).toBe(1);
  await hands.click(button('Restore Camping'));
  await row('Camping').waitFor();
  expect(stored('Camping')).toMatchObject({ isDeleted: 0, folder: 'Trips' });
});

it('takes dead keys, an input method and the clipboard, by keys and by its menu', async () => {
  await openNewNote('Letters');
  await desktop.run('setxkbmap', ['us', '-variant', 'intl']);
  await hands.keys('c', 'a', 'f', 'dead_acute', 'e', 'space');
  await desktop.run('setxkbmap', ['us']);
  await expect.poll(() => text().innerText()).toContain('café');
  const input = await panel.context().newCDPSession(panel);
  await input.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 });
  await input.send('Input.insertText', { text: '你好' });
  await hands.keys('ctrl+a', 'ctrl+c');
  await expect.poll(() => orvane.bridge.readClipboard()).toBe('café 你好');

  await orvane.bridge.writeClipboard('**pasted**');
  const line = await hands.placeOf(text().locator('p').first());
  await hands.click(line);
  await expect.poll(() => panel.evaluate('getSelection().isCollapsed')).toBe(true);
  await hands.keys('End');
  await expect.poll(() => panel.evaluate('getSelection().focusOffset')).toBe('café 你好'.length);
  await hands.click(line, { button: 3 });
  await expect.poll(() => panel.locator('html > div').count()).toBe(2);
  await hands.click({ x: line.x + 30, y: line.y + 75 });
  await expect.poll(() => stored('Letters')?.content).toBe('café 你好**pasted**');
});

it('keeps what is typed while others write into the note, and a table that it does not know', async () => {
  const table = '| a | b |\n|---|---|\n| 1 | 2 |';
  const id = await openNewNote('Call', `${table}\n\nSo:`);
  const typing = hands.type(' one two three four five six');
  for (const round of [1, 2, 3])
    await orvane.bridge.updateNote(id, { title: `Call ${round}`, transcript: '[]' });
  await typing;
  await expect.poll(() => stored('Call 3')?.content).toBe(`${table}\n\nSo: one two three four five six`);
});

it('loses no letter when the note is left or the application ends in the same instant', async () => {
  await openNewNote('Left');
  await hands.type('just typed');
  await openNewNote('Last');
  expect(stored('Left')?.content).toBe('just typed');
  await hands.type('last words');
  await text().getByText('last words').waitFor();
  await orvane.quit();
  expect(stored('Last')?.content).toBe('last words');

  await start();
  await hands.click(button('Get Started'));
  await text().getByText('last words').waitFor();
});
