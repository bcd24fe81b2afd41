import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { deferred } from '../../src/shared/async/deferred.ts';
import { KEYS } from '../servers/providers/accounts.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { type Hands, handsOn } from './hands.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let panel: Page;
let hands: Hands;

async function start(): Promise<void> {
  orvane = await launchOrvane(desktop, {
    panel: true,
    env: providers.env,
    settings: {
      noteFormattingMode: 'providers',
      noteFormattingProvider: 'openai',
      noteFormattingModel: 'gpt-5.5',
      chatAgentMode: 'providers',
      chatAgentProvider: 'openai',
      chatAgentModel: 'gpt-5.5',
    },
  });
  panel = await orvane.window('control-panel');
  panel.setDefaultTimeout(15_000);
  hands = handsOn(desktop, await desktop.window('orvane-control-panel'));
  await hands.click(panel.getByRole('navigation').getByRole('button', { name: 'Notes' }));
}

beforeAll(async () => {
  [desktop, providers] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  await start();
});
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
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
  await open(title);
  return Number(note?.id);
}

async function open(title: string): Promise<void> {
  await hands.click(row(title));
  await expect.poll(() => titleField().inputValue()).toBe(title);
  await hands.click(text());
  await hasFocus();
  await hands.keys('ctrl+End');
}

it('a note is written, moved, found, deleted and restored', async () => {
  await button('Get Started').waitFor();
  await hands.click(button('New note'));
  // At once, as nobody waits for a page; and the recording that begins leaves it where it is
  await hands.type('# Kit\n[ ] tent');
  await panel.getByRole('tab', { name: 'Your notes', selected: true }).waitFor();
  await hands.click(titleField());
  await hands.type('Camping\n');
  await hasFocus();
  await hands.type('\n**two** sto');
  await hands.click(button('Stop'));
  await button('Record').waitFor();
  await hands.type('ves');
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
  // He writes on at the place that was found, not at the end
  await hands.type('tent\n, pegs');
  await expect.poll(() => titleField().inputValue()).toBe('Camping');
  await hasFocus();
  await expect.poll(() => stored('Camping')?.content).toMatch(/tent, pegs\n.*stoves$/);

  await hands.click(row('Camping'));
  await hands.keys('Delete');
  await hands.click(row('Recently deleted, 1 note'));
  expect(stored('Camping')?.isDeleted).toBe(1);
  await hands.click(button('Restore Camping'));
  await row('Camping').waitFor();
  expect(stored('Camping')).toMatchObject({ isDeleted: 0, folder: 'Trips' });
});

it('a note that is deleted by mistake while it is recorded is recorded on after the undo', async () => {
  await openNewNote('Interview');
  await hands.click(button('Record'));
  await button('Stop').waitFor();
  await hands.click(row('Interview'));
  await hands.keys('Delete');
  // That of the test before may still be offered
  const notice = panel.locator('.toast-slot').filter({ hasText: 'Interview' });
  await hands.click(notice.getByRole('button', { name: 'Undo' }));
  // Also while it is still arriving: a press beside it would let the recording run on
  const isFelt = await button('Stop').evaluate((stop) => {
    for (const arrival of stop.parentElement?.getAnimations() ?? []) arrival.currentTime = 0;
    const { x, y, width, height } = stop.getBoundingClientRect();
    return stop.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
  expect(isFelt).toBe(true);
  await hands.click(button('Stop'));
  await button('Record').waitFor();
});

it('keys and clicks stay with the note that was opened', async () => {
  const boxes = Array.from({ length: 60 }, (_, index) => `- [ ] book ${index}`).join('\n');
  await orvane.bridge.saveNote('Books', boxes);
  await hands.click(row('Books'));
  const box = text().getByRole('checkbox').nth(2);
  const top = async () => (await box.boundingBox())?.y;
  await box.waitFor();
  const before = await top();
  await hands.click(box);
  await expect.poll(() => stored('Books')?.content).toContain('- [x] book 2');
  expect(await top()).toBe(before);

  await orvane.bridge.saveNote('Reading', 'Chapters');
  await hands.click(row('Reading'));
  await expect.poll(() => titleField().inputValue()).toBe('Reading');
  await hands.type('- one\n');
  await hands.keys('shift+Tab', 'shift+Tab', 'shift+Tab');
  await hands.type('Next day');
  await expect.poll(() => stored('Reading')?.content).toBe('Chapters\n\n- one\n\nNext day');
  await hands.click(row('Reading'));
  await hasFocus(row('Reading'));
  await hands.type(' off');
  await expect.poll(() => stored('Reading')?.content).toMatch(/Next day off$/);
});

it('whoever types in the menu of folders searches them, and makes the one that is not there', async () => {
  for (const name of ['Mail', 'Orders', 'Taxes', 'Garden']) await orvane.bridge.createFolder(name);
  await openNewNote('Sorted');
  await hands.click(button('Personal'));
  await panel.getByRole('menu').waitFor();
  await hands.type('ord\n');
  await expect.poll(() => stored('Sorted')?.folder).toBe('Orders');
  await hands.click(button('Orders'));
  await panel.getByRole('menu').waitFor();
  await hands.type('Move 2027\n');
  await hasFocus(panel.getByRole('textbox', { name: 'Folder name' }));
  await hands.keys('Return');
  await expect.poll(() => stored('Sorted')?.folder).toBe('Move 2027');
});

it('takes dead keys, an input method and the clipboard, by keys and by its menu', async () => {
  await openNewNote('Letters');
  await desktop.run('setxkbmap', ['us', '-variant', 'intl']);
  await hands.keys('c', 'a', 'f', 'dead_acute', 'e', 'space');
  // Keys that are read late would be read by the next layout
  await expect.poll(() => text().textContent()).toBe('café ');
  await desktop.run('setxkbmap', ['us']);
  const input = await panel.context().newCDPSession(panel);
  await input.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 });
  await input.send('Input.insertText', { text: '你好' });
  await hands.keys('ctrl+a', 'ctrl+c');
  await expect.poll(() => orvane.bridge.readClipboard()).toBe('café 你好');

  await orvane.bridge.writeClipboard('**pasted**');
  const line = await hands.placeOf(text().locator('p').first());
  // A second click where it was clicked to open it may count as a double one
  await hands.click({ ...line, x: line.x + 40 });
  await expect.poll(() => panel.evaluate('getSelection().isCollapsed')).toBe(true);
  await hands.keys('End');
  await expect.poll(() => panel.evaluate('getSelection().focusOffset')).toBe('café 你好'.length);
  await hands.click(line, { button: 3 });
  await expect.poll(() => panel.locator('html > div').count()).toBe(2);
  await hands.click({ x: line.x + 30, y: line.y + 75 });
  await expect.poll(() => stored('Letters')?.content).toBe('café 你好\\*\\*pasted\\*\\*');
});

it('keeps what is typed while others write into the note, and a table that it does not know', async () => {
  const table = '| a | b |\n|---|---|\n| 1 | 2 |';
  const id = await openNewNote('Call', `${table}\n\nSo:`);
  const typing = hands.type(' one two three four five six');
  for (const round of [1, 2, 3]) {
    const over = (await orvane.bridge.getNote(id))?.content ?? '';
    const theirs = { title: `Call ${round}`, transcript: '[]', content: `${over}\n\nLine ${round}` };
    await orvane.bridge.updateNote(id, theirs, { over });
  }
  await typing;
  const texts = [table, 'So: one two three four five six', 'Line 1', 'Line 2', 'Line 3'];
  await expect.poll(() => stored('Call 3')?.content).toBe(texts.join('\n\n'));
});

it('goes on where the caret was after a save, and never shows the text from before it', async () => {
  await openNewNote('Saved', 'So');
  await text().evaluate((field) => {
    const lengths: number[] = [];
    const note = () => lengths.push(field.textContent.length);
    new MutationObserver(note).observe(field, { subtree: true, childList: true, characterData: true });
    Object.assign(window, { lengths });
  });
  for (const content of ['So far', 'So far, so good']) {
    await hands.type(content.slice(stored('Saved')?.content.length));
    await expect.poll(() => stored('Saved')?.content).toBe(content);
  }
  const lengths = await panel.evaluate<number[]>('lengths');
  expect(lengths).toEqual(lengths.toSorted((one, other) => one - other));
});

it('keeps the caret clear of the question field, and finds the beginning before a task', async () => {
  await openNewNote('Long', '- [ ] first');
  await hands.keys(...Array.from({ length: 30 }, () => 'Return'));
  const field = panel.getByPlaceholder('Ask anything...');
  const isClear = async () => {
    const [line, question] = await Promise.all([
      text().locator('p').last().boundingBox(),
      field.boundingBox(),
    ]);
    return line && question && line.y + line.height < question.y;
  };
  await expect.poll(isClear).toBe(true);
  // There the head of the page has to make room as well
  const { width, height } = await hands.bounds();
  const resize = (low: number) => desktop.run('xdotool', ['windowsize', hands.window, `${width}`, `${low}`]);
  await resize(460);
  await expect.poll(() => panel.evaluate('innerHeight')).toBe(460);
  await hands.type('last');
  await expect.poll(isClear).toBe(true);
  await hands.keys('ctrl+f');
  await hands.type('last');
  await panel.getByText('1 of 1').waitFor();
  await expect.poll(isClear).toBe(true);
  await hands.keys('Escape');
  await resize(height);
  await hands.keys('ctrl+Home');
  await hands.type('The ');
  await expect.poll(() => stored('Long')?.content).toMatch(/^- \[ \] The first/);
});

it('marks no more than the mouse does right above the question field', async () => {
  await orvane.bridge.saveNote('Sums', Array.from({ length: 40 }, () => 'one and one').join('\n\n'));
  await hands.click(row('Sums'));
  await expect.poll(() => text().locator('p').count()).toBe(40);
  const { y: end } = await hands.placeOf(panel.getByPlaceholder('Ask anything...'));
  const places = await Promise.all((await text().locator('p').all()).map(hands.placeOf));
  const { y = 0 } = places.findLast((place) => place.y < end - 60) ?? {};
  const { x } = await hands.bounds();
  const left = x + Number((await text().boundingBox())?.x);
  await hands.drag({ x: left + 1, y }, { x: left + 60, y });
  expect(await panel.evaluate('String(getSelection())')).toMatch(/^one[ a-z]*$/);
});

it('moves the lines that are dragged as they are', async () => {
  await openNewNote(
    'Roof',
    '- [ ] slates\n- [ ] nails\n  - [ ] screws\n- [x] gutters\n\nSee the offer\n\n- [ ] ladder',
  );
  const line = (words: string) => text().locator('p').filter({ hasText: words });
  const letterOf = async (words: string, letter: number) => {
    const [{ x, y }, box] = await Promise.all([hands.placeOf(line(words)), line(words).boundingBox()]);
    return { x: x - (box?.width ?? 0) / 2 + letter * 8, y };
  };
  await hands.click(await letterOf('gutters', 1));
  await hands.keys('Home', 'shift+Down', 'shift+Down', 'shift+Up');
  // Only what is marked can be dragged, and a second press at one place would be a double click
  await expect.poll(() => panel.evaluate('String(getSelection())')).toContain('gutters');
  await hands.drag(await letterOf('gutters', 4), await letterOf('slates', 0));
  await expect
    .poll(() => stored('Roof')?.content)
    .toBe('- [x] gutters\n- [ ] slates\n- [ ] nails\n  - [ ] screws\n\nSee the offer\n\n- [ ] ladder');

  await hands.click(await letterOf('nails', 1), { times: 3 });
  await expect.poll(() => panel.evaluate('String(getSelection())')).toBe('nails');
  await hands.drag(await letterOf('nails', 3), await letterOf('gutters', 3));
  await expect
    .poll(() => stored('Roof')?.content)
    .toBe('- [ ] nails\n  - [ ] screws\n- [x] gutters\n- [ ] slates\n\nSee the offer\n\n- [ ] ladder');
});

it('has a model write about a note, and answer about it and about its folder', async () => {
  await orvane.bridge.saveOpenAIKey(KEYS.openai);
  providers.world.reply = ({ first, user }) => {
    if (user.includes('oak')) return { text: 'Dear Mei, **thank you** for the oak.' };
    const place = first.includes('the folder "Personal"') ? 'folder' : 'note';
    return { text: first.includes('the oak') ? `The ${place} knows.` : 'I cannot tell.' };
  };
  const id = await openNewNote('Timber', 'Mei brings the oak on Thursday.');
  await panel.getByRole('button', { name: 'follow-up email' }).click();
  await expect
    .poll(async () => (await orvane.bridge.getNote(id))?.enhanced_content)
    .toBe('Dear Mei, **thank you** for the oak.');
  await text().locator('strong').getByText('thank you').waitFor();

  const chat = panel.getByRole('region', { name: 'Chat' });
  await hands.click(panel.getByPlaceholder('Ask anything...'));
  await hasFocus(chat.getByRole('textbox'));
  await hands.type('When?\n');
  await chat.getByText('The note knows.').first().waitFor(); // it is told to a screen reader, too

  await row(/^Personal/).click();
  await button('Catch me up').click();
  await chat.getByText('The folder knows.').first().waitFor();
  await row(/^Personal/).click();
  expect(orvane.rows('SELECT title FROM agent_conversations')).toEqual([
    { title: 'Note: Timber' },
    { title: 'Catch me up' },
  ]);
});

it('lets the user go on with his own notes while a model writes the summary', async () => {
  await openNewNote('Minutes', 'Oak');
  const silence = deferred<'cut'>();
  providers.answerNext(/openai/, () => silence.promise);
  await hands.click(button('Generate Notes'));
  await panel.getByRole('tab', { name: /^Summary/, selected: true }).waitFor();
  await hands.click(panel.getByRole('tab', { name: 'Your notes' }));
  await hands.click(text());
  await hasFocus();
  await hands.type(' and ash');
  await expect.poll(() => stored('Minutes')?.content).toBe('Oak and ash');
  silence.resolve('cut');
});

it('takes what is dictated into it on a machine so busy that its page comes late to the paste', async () => {
  await desktop.run('sh', ['-c', 'printf mine | xclip -selection clipboard >/dev/null 2>&1']);
  await openNewNote('Dictated');
  await panel.evaluate(() => {
    const work = () => {
      for (const end = Date.now() + 1500; Date.now() < end; );
    };
    document.addEventListener('paste', work, { capture: true, once: true });
  });
  await orvane.bridge.pasteText('M. Dupont arrives at ten.');
  await expect.poll(() => stored('Dictated')?.content).toBe('M. Dupont arrives at ten.');
  await expect.poll(() => desktop.run('xclip', ['-selection', 'clipboard', '-out'])).toBe('mine');
});

it('takes what is dictated or pasted right behind a click in the list, where its caret was or else below its text', async () => {
  const { note } = await orvane.bridge.saveNote('Clicked', '# Kit');
  await orvane.bridge.updateNote(Number(note?.id), { enhanced_content: 'A kit.' });
  const clickRow = async () => {
    await hands.click(row('Clicked'));
    await hasFocus(row('Clicked'));
  };
  await clickRow();
  await panel.getByRole('tab', { name: 'Summary', selected: true }).waitFor();
  await orvane.bridge.pasteText('A tent.');
  await expect.poll(() => stored('Clicked')?.content).toBe('# Kit\n\nA tent.');
  await hasFocus();
  await hands.keys('ctrl+Home', 'shift+End');
  await expect.poll(() => panel.evaluate('String(getSelection())')).toBe('Kit');
  await clickRow();
  await orvane.bridge.pasteText('Two stoves.');
  await expect.poll(() => stored('Clicked')?.content).toBe('# Kit Two stoves.\n\nA tent.');
  await clickRow();
  // It would paste what was marked last
  await desktop.run('sh', ['-c', 'printf marked | xsel --input --primary']);
  await hands.click(row('Clicked'), { button: 2 });
  await orvane.bridge.writeClipboard('Six pegs.');
  await hands.keys('ctrl+v');
  await expect.poll(() => stored('Clicked')?.content).toBe('# Kit Two stoves. Six pegs.\n\nA tent.');
  // As a click beside the text does
  await text().blur();
  await hands.keys('ctrl+v');
  await expect.poll(() => stored('Clicked')?.content).toBe('# Kit Two stoves. Six pegs.Six pegs.\n\nA tent.');

  await hands.click(row(/^Recently deleted/));
  await titleField().waitFor({ state: 'detached' });
  await expect(orvane.bridge.pasteText('For nobody.')).rejects.toThrow('took no text');
  expect(await orvane.bridge.readClipboard()).toBe('For nobody. ');
});

it('gives the chat what is dictated into the field below a note, to which Escape and Tab lead', async () => {
  await openNewNote('Shopping', 'Milk');
  await hands.keys('Escape', 'Tab');
  await hasFocus(panel.getByPlaceholder('Ask anything...'));
  await orvane.bridge.pasteText('What did I want to buy?');
  const question = panel.getByPlaceholder('Type a message...');
  await expect.poll(() => question.inputValue()).toBe('What did I want to buy? ');
  await hands.keys('Escape');
  await question.waitFor({ state: 'detached' });
  expect(stored('Shopping')?.content).toBe('Milk');
});

it('has marked words rewritten as the note keeps them, and not once others are marked', async () => {
  const ana = '[@Ana](mention:ana%40example.org)';
  await openNewNote('Rewritten', `Ask ${ana} for **the trailer**.\n\nSoon.`);
  const rewrite = async (answer: string, meanwhile?: () => Promise<unknown>) => {
    await orvane.bridge.captureDictationTarget();
    const marked = await orvane.bridge.captureSelectedText({ probeEditable: true });
    await meanwhile?.();
    const session = 'sessionId' in marked ? marked.sessionId : '';
    return [marked, await orvane.bridge.replaceSelectedText(session, answer)];
  };
  await hands.keys('ctrl+Home', 'shift+End');
  expect(await rewrite('**The trailer** is with @Ana.')).toMatchObject([
    { text: 'Ask @Ana for the trailer.', markdown: 'Ask @Ana for **the trailer**.' },
    { success: true },
  ]);
  await expect.poll(() => stored('Rewritten')?.content).toBe(`**The trailer** is with ${ana}.\n\nSoon.`);
  await hands.keys('ctrl+End', 'shift+Home');
  expect(await rewrite('Later.', () => hands.keys('ctrl+Home', 'shift+End'))).toMatchObject([
    { markdown: 'Soon.' },
    { code: 'selection_changed' },
  ]);
});

it('loses no letter when the note is left or the application ends in the same instant', async () => {
  await orvane.bridge.saveNote('Last', '');
  await openNewNote('Left'); // the newest stands above the others, which its saves then don't move
  await hands.type('just typed');
  await open('Last');
  await expect.poll(() => stored('Left')?.content).toBe('just typed');
  await hands.type('last words');
  await text().getByText('last words').waitFor();
  await orvane.quit();
  expect(stored('Last')?.content).toBe('last words');

  await start();
  await open('Last'); // the other one stands first when both were saved in the same second
  await text().getByText('last words').waitFor();
});

it('says that another program holds the database, and stores what was typed, also after a quit', async () => {
  await openNewNote('Held');
  const other = new Database(join(orvane.userData, 'transcriptions.db'));
  other.exec('BEGIN IMMEDIATE');
  await hands.type('typed meanwhile');
  const notice = panel.getByText('Your changes aren’t stored');
  await notice.waitFor();
  other.exec('COMMIT');
  await expect.poll(() => stored('Held')?.content).toBe('typed meanwhile');
  await notice.waitFor({ state: 'detached' });

  other.exec('BEGIN IMMEDIATE');
  await hands.click(button('New note'));
  await hands.type('begun meanwhile');
  await text().getByText('begun meanwhile').waitFor();
  other.exec('COMMIT');
  await expect.poll(() => stored('Untitled Note')?.content).toBe('begun meanwhile');

  await open('Held');
  other.exec('BEGIN IMMEDIATE');
  await hands.type(', and last words');
  await text().getByText('last words').waitFor();
  await orvane.quit();
  other.close();
  await start();
  expect(stored('Held')?.content).toBe('typed meanwhile, and last words');
});

it('names a note where it is listed', async () => {
  await openNewNote('Draft');
  await hands.click(row('Draft'));
  await hands.keys('F2');
  await hands.type('Itinerary\n');
  await expect.poll(() => titleField().inputValue()).toBe('Itinerary');
  await expect.poll(() => stored('Itinerary')).toMatchObject({ content: '' });
  await hasFocus(row('Itinerary'));
  await hands.click(titleField());
  await hands.keys('End');
  await hands.type(' by boat');
  await expect.poll(() => stored('Itinerary by boat')).toBeDefined();
  // Not letter by letter
  await hands.keys('ctrl+z');
  await expect.poll(() => titleField().inputValue()).toBe('Itinerary');
  // Three clicks in a browser copy the end of a heading's line, too
  await orvane.bridge.writeClipboard('Home by train\n');
  await hands.keys('ctrl+a', 'ctrl+v');
  await expect.poll(() => titleField().inputValue()).toBe('Home by train ');
  await hands.keys('ctrl+z');
  await expect.poll(() => titleField().inputValue()).toBe('Itinerary');
});
