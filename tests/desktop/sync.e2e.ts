// Four real applications, each on a desktop of its own, and one stand-in cloud.
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { Scope } from '../../src/shared/async/scope.ts';
import { openSettings } from '../pictures/settingsScenes.ts';
import { accessibilityFaults } from '../pictures/studio.ts';
import { startStandInCloud } from '../servers/cloud/standInCloud.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { unlockKeyring } from './unlockKeyring.ts';
import { startVirtualDesktop } from './virtualDesktop.ts';

const [ADA, BEN, CY] = ['ada@example.org', 'ben@example.org', 'cy@example.org'];
const BY_HAND = { origin: 'typing' } as const;
const LONG = 300_000;
const PATIENTLY = { timeout: 60_000 };

type Device = Awaited<ReturnType<typeof signIn>>;

const scope = new Scope();
/**
 * These outlive the single test: the second test needs the recovery key of the first, and the
 * later ones its laptop with note 1 on it. No later test can run alone.
 */
let cloud: Awaited<ReturnType<typeof startStandInCloud>>;
let laptop: Device;
let desk: Orvane;
let recoveryKey: string;

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click();
/**
 * Reads the application's own database, not its window, and leaves out notes that are marked
 * deleted. The sorting is by the joined text, so an expected list must be alphabetical: 'Later: …'
 * stands before 'Plans: …'.
 */
const notesOf = (orvane: Orvane) =>
  orvane
    .rows<{ line: string }>(
      "SELECT title || ': ' || content AS line FROM notes WHERE deleted_at IS NULL ORDER BY 1",
    )
    .map(({ line }) => line);

/** A pass may be under way that began before the last change, so it takes two. */
async function syncEach(...devices: Orvane[]): Promise<void> {
  // One device after another, in the order given, so the device that changed something must come
  // before the one that is to see it. Side by side, the second could ask before the first has
  // sent.
  for (const { bridge } of devices) for (const _ of [1, 2]) expect((await bridge.syncNow()).error).toBeNull();
}

/** These faces need a cloud, so their pictures are taken here. */
async function look(page: Page, face: string, anchor = 'sync'): Promise<void> {
  mkdirSync('build/pictures', { recursive: true });
  await page.locator(`#${anchor}`).scrollIntoViewIfNeeded();
  await page.screenshot({ path: `build/pictures/account-${face}.png`, animations: 'disabled' });
  expect(await accessibilityFaults(page)).toEqual([]);
}

/**
 * Returns the running application itself, with its settings page and the means to catch the next
 * opened address added to it. The signed-out picture is named by theme alone, so a later sign-in
 * with the same theme overwrites the earlier picture.
 */
async function signIn(email: string, theme: 'light' | 'dark' = 'light') {
  const desktop = scope.own(await startVirtualDesktop());
  await unlockKeyring(desktop);
  const nextOpened = playBrowser(desktop);
  const orvane = await launchOrvane(desktop, { panel: true, env: cloud.env, storage: { theme } });
  scope.onStop(() => orvane.quit());
  const page = await orvane.window('control-panel');
  page.setDefaultTimeout(PATIENTLY.timeout);
  await openSettings(page, 'account');
  await page.locator('#team-create').waitFor();
  await look(page, `signed-out.${theme}`);
  await press(page, 'Sign in');
  // Must be set before the fetch below, which is what completes the sign-in: the test stands in
  // for the browser and opens the address that the application wanted opened.
  cloud.signsIn = email;
  expect(await (await fetch(await nextOpened())).text()).toContain('signed in');
  await page.locator('#account').getByText(email).waitFor();
  return Object.assign(orvane, { page, nextOpened });
}

/**
 * Uses the desktop of an application that has quit, so what that one stored is found again. What
 * comes back has no page of the control panel on it, unlike the result of signIn.
 */
async function startAgain({ desktop }: Orvane): Promise<Orvane> {
  const orvane = await launchOrvane(desktop, { env: cloud.env, firstRun: 'as-it-is' });
  scope.onStop(() => orvane.quit());
  return orvane;
}

async function turnSyncOn({ page }: Device, face: string): Promise<string> {
  await press(page, 'Turn on sync');
  const key = await page.locator('#sync code').innerText();
  await look(page, face);
  // The key's end is typed in small letters, so a key ending in ABCD is confirmed with abcd: the
  // case must not matter.
  await page.getByPlaceholder('Last four').fill(key.slice(-4).toLowerCase());
  await press(page, 'Finish');
  await page.getByText('Last synced now').waitFor();
  return key;
}

async function reopenAccount(page: Page): Promise<void> {
  for (const section of ['general', 'account']) await page.locator(`[data-section-id=${section}]`).click();
}

beforeAll(async () => {
  cloud = scope.own(await startStandInCloud());
});
afterAll(() => scope.stop());

it('approves a second device, and a note travels both ways', { timeout: LONG }, async () => {
  laptop = await signIn(ADA);
  recoveryKey = await turnSyncOn(laptop, 'recovery.light');
  await laptop.bridge.saveNote('Plans', 'Zyzzyva');
  await syncEach(laptop); // the desk's second pass would be a minute after its first

  desk = await signIn(ADA, 'dark');
  const page = await desk.window('control-panel');
  await press(page, 'Approve from another device');
  const code = await page.locator('#sync code').innerText();
  await look(page, 'waiting.dark');
  await reopenAccount(laptop.page);
  await laptop.page.getByLabel('Code shown on that device').fill(code);
  await look(laptop.page, 'approving.light');
  await press(laptop.page, 'Approve');
  // No sync is asked of the desk here: the approval alone must bring it the note.
  await expect.poll(() => notesOf(desk), PATIENTLY).toEqual(['Plans: Zyzzyva']);

  await desk.bridge.updateNote(1, { content: 'Zyzzyva, twice' });
  await syncEach(desk, laptop);
  expect(notesOf(laptop)).toEqual(['Plans: Zyzzyva, twice']);
});

it('lets a third join by the recovery key alone, and sync on after a restart', {
  timeout: LONG,
}, async () => {
  const third = await signIn(ADA);
  await press(third.page, 'Enter recovery key');
  // The first key is too short and must be refused with a word on the right length. The same field
  // then takes the true one, so a refusal does not end the attempt.
  for (const [key, outcome] of [
    ['ORVANE-1234', 'followed by 52 characters'],
    [recoveryKey, 'Last synced now'],
  ] as const) {
    await third.page.getByRole('textbox', { name: 'Enter recovery key' }).fill(key);
    await press(third.page, 'Unlock');
    await third.page.getByText(outcome).waitFor();
    if (key !== recoveryKey) await look(third.page, 'unlock.light');
  }
  await third.quit();
  await laptop.bridge.saveNote('Later', 'while it was off');
  await syncEach(laptop);
  // Nothing is pressed or synced by hand from here on, so the note written meanwhile arrives only
  // if the application finds its keys and its sign-in again by itself.
  const again = await startAgain(third);
  await expect
    .poll(() => notesOf(again), PATIENTLY)
    .toEqual(['Later: while it was off', 'Plans: Zyzzyva, twice']);
  await again.quit();
});

it('shares a folder with a teammate, who reads nothing new once removed', { timeout: LONG }, async () => {
  await laptop.page.getByLabel('Team name').fill('Acme');
  await press(laptop.page, 'Create');
  await laptop.page.getByText('You’re an admin').waitFor();
  const [team] = cloud.teams;
  // Puts Ben into the team in the cloud directly, without an invitation through the windows, and
  // before his computer signs in.
  team?.members.set(cloud.user(BEN), 'member');
  const ben = await signIn(BEN, 'dark');
  await turnSyncOn(ben, 'recovery.dark');

  const folderId = (await laptop.bridge.createFolder('Launch')).folder?.id ?? 0;
  await laptop.bridge.updateNote(1, { folder_id: folderId });
  expect(await laptop.bridge.syncShareFolder(folderId)).toMatchObject({ success: true });
  await syncEach(laptop, ben);
  // Having synced is not enough: the folder's notes stay away until he presses Open folder.
  expect(notesOf(ben)).toEqual([]);
  await laptop.page.getByText('“Launch” can now be read by: Ben').waitFor();
  await look(ben.page, 'invitation.dark', 'shared-folders');
  await press(ben.page, 'Open folder');
  await expect.poll(() => notesOf(ben), PATIENTLY).toEqual(['Plans: Zyzzyva, twice']);
  await press(ben.page, 'Safety numbers');
  await ben.page.locator('#sync code').waitFor();
  await look(ben.page, 'team.dark', 'team');

  // Both change the same words, and hers are there already when his device hears of it
  await laptop.bridge.updateNote(1, { content: 'Zyzzyva, says Ada' }, BY_HAND);
  // The number of the note in Ben's database need not be the laptop's 1, so it is looked up by
  // title.
  const [plans] = ben.rows<{ id: number }>("SELECT id FROM notes WHERE title = 'Plans'");
  await ben.bridge.updateNote(plans?.id ?? 0, { content: 'Zyzzyva, says Ben' }, BY_HAND);
  // Ada's words reach the cloud first, Ben's device then meets them with its own edit, and the
  // laptop's second turn brings back the outcome: Ben's words in the note, with hers to be had
  // through Undo.
  await syncEach(laptop, ben, laptop);
  await laptop.page.getByText('“Plans” was changed somewhere else').waitFor();
  expect(notesOf(laptop)).toContain('Plans: Zyzzyva, says Ben');
  await laptop.page.keyboard.press('Escape'); // from the settings
  await press(laptop.page, 'Undo');
  await expect
    .poll(() => notesOf(laptop), PATIENTLY)
    .toContain('Plans: Zyzzyva, says Ben\n\nZyzzyva, says Ada');
  await openSettings(laptop.page, 'account');

  // Starting over gives Ben a new team key, which Ada must check before it gets the folder's. Her desk knows no other
  // key of his, and would give it the folder's unasked
  await desk.quit();
  await press(ben.page, 'Delete…');
  await press(ben.page, 'Delete synced data');
  await turnSyncOn(ben, 'recovery.dark');
  await syncEach(ben, laptop);
  await press(laptop.page, 'Trust');
  await press(ben.page, 'Safety numbers');
  expect(await laptop.page.locator('#sync code').innerText()).toBe(
    await ben.page.locator('#sync code').innerText(),
  );
  await look(laptop.page, 'key-change.light');
  await press(laptop.page, 'They match');
  await laptop.page.getByText('Ben’s key changed.').waitFor({ state: 'detached' });
  await syncEach(laptop, ben);
  expect((await ben.bridge.syncGetStatus()).shared).toMatchObject({
    count: 1,
    waitingForKey: 0,
    error: null,
  });

  // Back in time for the removal: the same round of syncing that empties Ben's list must leave
  // Ada's second computer reading the new words.
  desk = await startAgain(desk);
  cloud.removeMember(cloud.user(BEN));
  await laptop.bridge.updateNote(1, { content: 'Zyzzyva, without Ben' });
  await syncEach(laptop, ben, desk);
  expect([notesOf(ben), notesOf(desk)]).toEqual([
    [],
    ['Later: while it was off', 'Plans: Zyzzyva, without Ben'],
  ]);
  // One shared folder makes one space, and its key stands at version 2: another space or a further
  // change of key would fail here.
  expect([...(team?.spaces.values() ?? [])].map(({ keyVersion }) => keyVersion)).toEqual([2]);
});

it("moves a shared note to Recently deleted once the team's time for it is over", {
  timeout: LONG,
}, async () => {
  // Ages every note on the laptop to 31 days, one more than the 30 that the team will allow.
  // 'Later' is just as old but lies outside the team's folder, so it must stay.
  laptop.rows("UPDATE notes SET updated_at = datetime('now', '-31 days') RETURNING id");
  Object.assign(cloud.teams[0]?.org.policy ?? {}, { retentionDays: 30 });
  await laptop.bridge.accountRefresh();
  await expect.poll(() => notesOf(laptop), PATIENTLY).toEqual(['Later: while it was off']);
});

it("reaches the cloud's language model with a token that no window, file or log holds", async () => {
  const text = JSON.stringify({ model: 'orvane-cloud', messages: [{ role: 'user', content: 'Hi' }] });
  const headers: Array<[string, string]> = [['content-type', 'application/json']];
  const url = `${cloud.url}/v1/ai/chat/completions`;
  await desk.bridge.providerProxyRequest({
    requestId: 'chat',
    url,
    method: 'POST',
    headers,
    body: { kind: 'text', text },
  });
  const chat = cloud.received?.findLast((request) => request.url.href === url);
  const token = chat?.headers.get('authorization')?.replace('Bearer ', '') ?? '';
  expect(cloud.devices.get(token)?.user.email).toBe(ADA);

  const files = ['account.json', 'sync-keys.json'].map((name) =>
    readFileSync(join(desk.userData, name), 'utf8'),
  );
  const seen = [...files, desk.log, laptop.log, JSON.stringify(await desk.bridge.accountGetState())].join();
  const told = cloud.received?.map(({ url, body }) => `${url} ${body}`).join() ?? '';
  expect([token, recoveryKey].filter((secret) => seen.includes(secret))).toEqual([]);
  // The other direction: words of the note, the folder's name and the recovery key must not have
  // reached the cloud in readable form, be it in addresses or in bodies.
  expect(['Zyzzyva', 'Launch', recoveryKey].filter((word) => told.includes(word))).toEqual([]);
});

it("tells of a sync that has ended, and puts nobody's notes into another account unasked", {
  timeout: LONG,
}, async () => {
  const { page } = laptop;
  // Loops over a copy, so that it does not matter if revoking takes devices out of the map. The
  // desk is signed out as well, being Ada's.
  for (const { id, user } of [...cloud.devices.values()]) if (user.email === ADA) cloud.revoke(id);
  await laptop.bridge.syncNow();
  await page.getByText('Sync has stopped: this computer was signed out').waitFor();
  await page.keyboard.press('Escape');
  await press(page, 'Open account');
  await press(page, 'Sign in');
  cloud.signsIn = CY;
  await fetch(await laptop.nextOpened());
  await press(page, 'Turn on sync');
  await page.getByText(`Put the notes on this computer into ${CY}?`).waitFor();
  await press(page, 'Cancel');
  // Cancel must leave no trace on either side: no keys on the computer, and in the cloud no
  // recovery key wrapped for Cy.
  expect(await laptop.bridge.syncGetStatus()).toMatchObject({ state: 'needs_setup', keysOnDevice: false });
  expect(cloud.user(CY).wrappedByRecovery).toBeUndefined();
});
