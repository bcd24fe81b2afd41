/*
 * Changes settings in the control panel and looks for their effect outside it: in the pill's
 * window, in the sound server's list of streams, in the requests to a provider server and after a
 * restart. The desktop and the provider server last for the whole run, while each test launches
 * its own application. The helpers work on the orvane and page that were set last, so they can be
 * used only after openSettings or a launch that sets both. After each test the application quits
 * and its saved .env file is removed.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { collidingTexts } from './collidingTexts.ts';
import { type LaunchOptions, launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let server: ProviderServer;
let orvane: Orvane;
let page: Page;

const pactl = (...args: string[]) => desktop.run('pactl', args);

/** The microphones that the application listens to, as the sound server tells. */
async function heard(): Promise<string[]> {
  const list = async (
    what: string,
  ): Promise<Array<{ index: number; source: number; name: string; properties: object }>> =>
    JSON.parse(await pactl('--format=json', 'list', what));
  // A stream names its source by index, so both lists are needed to get from a stream to the name
  // of a microphone. A stream with source 3, for example, leads to the name of the source whose
  // index is 3. As the sources are filtered, a microphone with two streams is listed once.
  const [sources, outputs] = await Promise.all([list('sources'), list('source-outputs')]);
  // The pattern is held against all properties at once, so it does not matter which of them
  // carries the name of the program.
  const ours = outputs.filter(({ properties }) => /Chromium|Orvane/i.test(JSON.stringify(properties)));
  return sources.filter(({ index }) => ours.some(({ source }) => source === index)).map(({ name }) => name);
}

async function openSettings(options: LaunchOptions = {}): Promise<void> {
  // The options come last, so a test can also override the panel setting.
  orvane = await launchOrvane(desktop, { panel: true, ...options });
  page = await orvane.window('control-panel');
  await page.getByRole('button', { name: 'Settings' }).click();
}

const showPage = (id: string) => page.locator(`[data-section-id=${id}]`).click();
const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
const selectOf = (anchor: string) => page.locator(`#${anchor}`).getByRole('combobox');

async function select(anchor: string, option: string): Promise<void> {
  await selectOf(anchor).click();
  // The option is looked for in the whole page and not below the anchor, unlike the box that opens
  // the list.
  await page.getByRole('option', { name: option, exact: true }).click();
}

/** Presses a hotkey on the desktop's own keyboard while the field of this button records. */
async function record(button: string, ...xdotool: string[]): Promise<void> {
  await press(button);
  // Keys sent before the field records would miss it and act as ordinary keys on the desktop.
  await page.locator('[data-capturing]').waitFor();
  await desktop.run('xdotool', xdotool);
}

/** Answers the microphones that a dictation with this hotkey listens to. */
async function dictateWith(hotkey: string): Promise<string[]> {
  // The wait looks only at what is logged from here on, so the start of an earlier dictation
  // cannot satisfy it.
  const from = orvane.log.length;
  await desktop.key(hotkey);
  await orvane.waitFor('Recording started', from);
  const microphones = await heard();
  await orvane.cancel();
  // The microphone has to be released before the answer is given, or the next question who listens
  // would still count this dictation.
  await expect.poll(heard).toEqual([]);
  return microphones;
}

beforeAll(async () => {
  // Neither start needs the other, so they run side by side. The sound module below needs the
  // desktop and has to wait.
  [desktop, server] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  // This adds a second microphone, fed by the virtual one. The settings list it by its
  // description, "USB Desk", while heard() answers its source name, "desk".
  await pactl(
    'load-module',
    'module-remap-source',
    'master=vmicpipe.monitor',
    'source_name=desk',
    `source_properties='device.description="USB Desk"'`,
  );
});
afterEach(async () => {
  await orvane?.quit();
  // The language that the service has saved would hold over the one that the next test starts with
  rmSync(join(orvane.userData, '.env'), { force: true });
});
afterAll(() => Promise.all([desktop?.stop(), server?.stop()]));

it('takes another hotkey, microphone, theme and language at once, and has them after a restart', async () => {
  // On a German keyboard Z stands where the browser's key codes have Y.
  await desktop.run('setxkbmap', ['de']);
  await openSettings();
  // The theme is chosen in the control panel, and this second window shows that it takes effect
  // there too.
  const pill = await orvane.window('pill');
  await page.getByRole('radio', { name: 'Dark' }).click();
  await pill.locator('html.dark').waitFor({ state: 'attached' });

  await showPage('shortcuts');
  // The button carries the current hotkey in its name, so the new name that is waited for is the
  // proof that the keys were understood as Ctrl+Shift+Z.
  await record('Change F8', 'key', 'ctrl+shift+z');
  await page.getByRole('button', { name: 'Change Ctrl+Shift+Z' }).waitFor();
  // This hotkey consists of modifiers alone. They are held for 0.4 seconds and then let go, all in
  // one xdotool call.
  await record('Set shortcut', 'keydown', 'ctrl+super', 'sleep', '0.4', 'keyup', 'ctrl+super');
  await page.getByRole('button', { name: 'Change Ctrl+Super' }).waitFor();

  await showPage('dictation');
  await select('microphone', 'USB Desk');
  // The dictation page listens to the chosen microphone by itself, for its level meter, and must
  // stop as soon as another page is shown.
  await expect.poll(heard).toEqual(['desk']);
  await showPage('general');
  await expect.poll(heard).toEqual([]);
  await select('ui-language', 'العربية');
  await page.locator('html[dir=rtl]').waitFor({ state: 'attached' });
  // No settings page listens at this point, so the microphone found here is the one that the
  // dictation itself has opened.
  expect(await dictateWith('ctrl+shift+z')).toEqual(['desk']);
  await orvane.quit();

  // openSettings cannot be used here, as it looks for a button with the English name and the
  // window is now in Arabic. The settings are opened with Ctrl+comma instead. DICTATION_KEY is
  // left undefined, so that the hotkey has to come from what was saved.
  orvane = await launchOrvane(desktop, { panel: true, env: { DICTATION_KEY: undefined } });
  page = await orvane.window('control-panel');
  await page.locator('html.dark[lang=ar]').waitFor({ state: 'attached' });
  expect(await dictateWith('ctrl+shift+z')).toEqual(['desk']);
  await page.getByRole('main').waitFor();
  await page.keyboard.press('Control+,');
  await showPage('dictation');
  await expect.poll(() => selectOf('microphone').textContent()).toBe('USB Desk');

  // The level meter lets go of the microphone when the window is put away.
  await expect.poll(heard).toEqual(['desk']);
  await page.evaluate('orvane.windowClose()');
  await expect.poll(heard).toEqual([]);
});

it("finds the models of the user's own server, and tries unsaved instructions on one of them", async () => {
  // With 300 models the wanted one has to be searched for. Its maker follows from the remainder:
  // 299 % 7 = 5, hence 'maker5/model-299' below.
  server.world.models = Array.from({ length: 300 }, (_, index) => `maker${index % 7}/model-${index}`);
  await openSettings({ settings: { uiLanguage: 'en' } });
  await showPage('dictation');
  await press('Choose a model: Tidy up');
  await page.getByRole('radio', { name: 'Your server' }).click();
  const address = page.getByRole('textbox', { name: 'Endpoint URL' });
  await address.fill(server.localUrl);
  // Leaving the field completes the address: /v1 is expected behind what was typed.
  await address.blur();
  await page.getByRole('combobox', { name: 'Search models…' }).fill('model-299');
  expect(await address.inputValue()).toBe(`${server.localUrl}/v1`);
  await page.getByRole('option', { name: /model-299/ }).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await press('Use your server');

  await press('Edit instructions');
  await page.getByRole('tab', { name: 'Customize' }).click();
  await page.getByRole('textbox', { name: 'Instructions' }).fill('Answer in rhymes.');
  await page.getByRole('tab', { name: 'Test' }).click();
  await press('Run Test');
  await page.getByText('Grüße from the model').waitFor();
  // The last request is the one of the test run. Its first message has to begin with the
  // instructions that were typed but not saved.
  const { model, messages } = JSON.parse(String(server.requests.at(-1)?.body));
  expect([model, messages[0].content]).toEqual([
    'maker5/model-299',
    expect.stringMatching(/^Answer in rhymes\./),
  ]);
  // Nothing may be stored by trying the instructions out, so the key is still absent.
  expect(await page.evaluate(() => localStorage.getItem('customPrompt.cleanup'))).toBeNull();
});

it('keeps texts and buttons apart in the smallest window, in a language of long words', async () => {
  // The start is in English because openSettings finds its button by the English name. German is
  // chosen only afterwards.
  await openSettings({ settings: { uiLanguage: 'en' } });
  await select('ui-language', 'Deutsch');
  await page.locator('html[lang=de]').waitFor({ state: 'attached' });
  // A size of 1 by 1 is less than the window allows, so it stops at its minimum, which is 400 wide
  // inside.
  await desktop.run('xdotool', ['windowsize', await desktop.window('orvane-control-panel'), '1', '1']);
  await expect.poll(() => page.evaluate('innerWidth')).toBe(400);
  for (const id of ['shortcuts', 'dictation', 'meetings', 'assistant', 'notes', 'models', 'advanced']) {
    await showPage(id);
    const shown = page.locator(`[data-settings-page=${id}]`);
    await shown.locator('.kit-card').first().waitFor();
    // The id is passed as the message, so a failure names the page on which texts collide.
    expect(await collidingTexts(shown), id).toEqual([]);
  }
});
