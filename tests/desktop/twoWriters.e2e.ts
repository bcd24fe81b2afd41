// Two computers of one person, on each of which somebody writes at the end of one note.
import { afterAll, expect, it } from 'vitest';
import { Scope } from '../../src/shared/async/scope.ts';
import { startStandInCloud } from '../servers/cloud/standInCloud.ts';
import { handsOn } from './hands.ts';
import { launchOrvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { unlockKeyring } from './unlockKeyring.ts';
import { startVirtualDesktop } from './virtualDesktop.ts';

type Writer = Awaited<ReturnType<typeof startWriter>>;

const scope = new Scope();
/**
 * Filled by the first test, which is thereby the setup of those after it.
 */
let writers: Writer[];

async function startWriter(cloud: Awaited<ReturnType<typeof startStandInCloud>>) {
  const desktop = scope.own(await startVirtualDesktop());
  await unlockKeyring(desktop);
  const nextOpened = playBrowser(desktop);
  const orvane = await launchOrvane(desktop, {
    panel: true,
    env: cloud.env,
    storage: { notesOnboardingComplete: 'true' },
  });
  scope.onStop(() => orvane.quit());
  cloud.signsIn = 'ada@example.org';
  // Both at once: the address to fetch appears only after the sign-in has begun, and the sign-in
  // cannot finish until it is fetched.
  await Promise.all([orvane.bridge.accountSignIn(), nextOpened().then((url) => fetch(url))]);
  const panel = await orvane.window('control-panel');
  const hands = handsOn(desktop, await desktop.window('orvane-control-panel'));
  await hands.click(panel.getByRole('navigation').getByRole('button', { name: 'Notes' }));
  const text = panel.getByRole('textbox', { name: 'Note text' });
  return {
    ...orvane,
    panel,
    hands,
    text,
    // Puts the cursor at the end of the first line, which is the end of the note while it holds
    // nothing but 'Here'.
    async open(title: string) {
      await hands.click(panel.getByRole('treeitem', { name: title }).first());
      await hands.click(text);
      await hands.keys('ctrl+Home', 'End');
    },
  };
}

/** A pass may be under way that began before the last change. */
async function syncAll(): Promise<void> {
  // Three rounds, so that what one computer sends can reach the other, be merged there and come
  // back.
  for (const { bridge } of [...writers, ...writers, ...writers])
    expect((await bridge.syncNow()).error).toBeNull();
}

afterAll(() => scope.stop());

it('two computers hold the same notes', async () => {
  const cloud = scope.own(await startStandInCloud());
  const [ada, ben] = [await startWriter(cloud), await startWriter(cloud)];
  writers = [ada, ben];
  const { recoveryKey = '' } = await ada.bridge.syncEnable();
  await ada.bridge.syncConfirmRecoverySaved(recoveryKey.slice(-4));
  expect(await ben.bridge.syncUnlockWithRecovery(recoveryKey)).toMatchObject({ success: true });
});

const stored = ({ rows }: Writer, title: string) =>
  rows<{ content: string }>('SELECT content FROM notes WHERE title = ?', title)[0]?.content ?? '';

it.each([
  ['Minutes', ''],
  ['Numbered', '1. '],
  ['Tasks', '- [ ] '],
])('two write in "%s", and each line stands there once and whole', async (title, mark) => {
  const [ada, ben] = writers as [Writer, Writer];
  await ada.bridge.saveNote(title, `${mark}Here`);
  await syncAll();
  for (const writer of writers) await writer.open(title);
  /** Until it is saved. */
  const type = async (writer: Writer, words: string) => {
    await writer.hands.type(words);
    // The space or line break in front is left out of the comparison, because a list mark may come
    // between: Ada's 'We' on a new line of the numbered note is stored with '2. ' before it.
    await expect.poll(() => stored(writer, title)).toContain(words.trim());
  };

  await Promise.all([type(ada, '\nWe'), type(ben, '\nWe close at noon.')]);
  await syncAll();
  // Ada goes on in her own line and Ben begins one below his. Her cursor must have kept its place
  // while his line came in, or ' meet again' would land among the wrong words.
  await Promise.all([type(ada, ' meet again'), type(ben, '\nThe price')]);
  await syncAll();
  await type(ada, ' on Friday.');
  await ada.hands.keys('ctrl+Home', 'End', 'Return');
  await Promise.all([type(ada, 'The printer needs two days.'), type(ben, ' stays until May.')]);
  await syncAll();

  for (const writer of writers) {
    const lines = stored(writer, title).split(/\n+/);
    // Sorted, because it is open whose line comes first when two are added at one place. Without
    // its mark, '2. We close at noon.' is compared as 'We close at noon.'
    expect(lines.map((line) => line.replace(/^(\d\. |- \[ \] )/, '')).sort()).toEqual([
      'Here',
      'The price stays until May.',
      'The printer needs two days.',
      'We close at noon.',
      'We meet again on Friday.',
    ]);
    // The numbers must still run from 1 to 5 in the order of the text, though lines were put in
    // between.
    if (title === 'Numbered') expect(lines.map((line) => line[0]).join('')).toBe('12345');
    expect(writer.rows('SELECT id FROM notes WHERE deleted_at IS NOT NULL')).toEqual([]);
  }
});
