// A new user in an empty home, with the desktop's own pointer and keys. What he sees goes to build/pictures.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest';
import { startStandInCloud } from '../servers/cloud/standInCloud.ts';
import { makeLanguageModel } from '../servers/models/languageModel.ts';
import { CUSTOM_HOST, KEYS } from '../servers/providers/accounts.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { type Hands, handsOn } from './hands.ts';
import { openTextField } from './openTextField.ts';
import { bridgeOf, type LaunchOptions, launchOrvane, type Orvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const GREETING = 'Good morning everybody.';
/** On a busy machine the first and the last sound may be cut. */
const HEARD = /morning/i;
/**
 * Both names are sinks, not sources: the greeting is played into one of them, and the recording
 * has to come from the matching microphone.
 */
const USUAL_MICROPHONE = 'vmicpipe';
const DESK_MICROPHONE = 'deskpipe';

let desktop: VirtualDesktop;
let server: ProviderServer;
let orvane: Orvane;
let panel: Page;
let hands: Hands;

// Each test gets its own desktop and server. The app is left for the test to start, since the
// environments differ.
beforeEach(async () => {
  [desktop, server] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  // Comes after the desktop has started, because the file goes into that desktop's home, where
  // holdAndSpeak looks for it.
  await desktop.run('flite', ['-voice', 'rms', '-t', GREETING, '-o', join(desktop.home, 'greeting.wav')]);
});
afterEach(async ({ task }) => {
  // Taken first, while the app still stands on the screen. The app then quits before the desktop
  // under it is stopped.
  if (task.result?.state === 'fail') await desktop.screenshot(`build/failed ${task.name}.png`);
  await orvane?.quit();
  await Promise.all([desktop?.stop(), server?.stop()]);
});

/**
 * Sets the app, panel and hands that the helpers read at each call, so a second start within a
 * test turns them all to the new run. A locator kept from before a restart still belongs to the
 * old page and must be made again.
 */
async function start({ env, ...options }: LaunchOptions = {}): Promise<void> {
  // The env is taken out of the options so that the later spread cannot replace the merged one. A
  // caller's own DICTATION_KEY wins over the undefined here.
  orvane = await launchOrvane(desktop, {
    panel: true,
    firstRun: 'as-it-is',
    env: { DICTATION_KEY: undefined, ...env },
    ...options,
  });
  await orvane.waitFor('Pill ready');
  panel = await orvane.window('control-panel');
  hands = handsOn(desktop, await desktop.window('orvane-control-panel'));
}

/**
 * Matches enabled buttons only, so waiting for one also waits until it may be pressed. Exactness
 * applies to plain strings; a regular expression matches as it is written.
 */
const button = (name: string | RegExp) =>
  panel.getByRole('button', { name, exact: true, disabled: false }).first();
const field = (name: string) => panel.getByLabel(name, { exact: true });
const see = (text: string | RegExp) => panel.getByText(text).first().waitFor();
const look = (name: string) =>
  panel.screenshot({ path: `build/pictures/new-user-${name}.png`, animations: 'disabled' });
/**
 * Answers in the order of the keys asked for, with null for a key that is not set. The keys are
 * passed as an argument because the function runs inside the page and cannot see variables of the
 * test.
 */
const stored = (...keys: string[]) =>
  panel.evaluate((names) => names.map((name) => localStorage.getItem(name)), keys);
/** Of the window and of the page in it, which follows later. */
const untilWidth = (width: number) =>
  expect
    .poll(async () => [(await hands.bounds()).width, await panel.evaluate('innerWidth')])
    .toEqual([width, width]);

/** Once it has stopped moving. */
async function click(target: ReturnType<typeof button>): Promise<void> {
  // A trial makes Playwright wait until the target is visible, still, enabled and not covered, but
  // does not click. The click itself is then left to the desktop's pointer.
  await target.click({ trial: true });
  await hands.click(target);
}

/**
 * Give the expected text when the next step depends on the outcome. It should be a text that is
 * not on the page yet, or the wait ends at once.
 */
async function press(name: string | RegExp, expected?: string | RegExp): Promise<void> {
  await click(button(name));
  if (expected) await see(expected);
}

async function fillIn(name: string, text: string): Promise<void> {
  await click(field(name));
  // Selects what the field already holds, so that typing replaces it instead of adding to it.
  await hands.keys('ctrl+a');
  await hands.type(text);
  // Keys reach the page through the desktop and may lag behind the call, so the whole text must
  // have arrived before the next click.
  await expect.poll(() => field(name).inputValue()).toBe(text);
}

/**
 * Needs the opening step of the first run. The window is 480 wide there and grows to 1000
 * afterwards; both widths are awaited so that the pointer does not aim at a window that is still
 * changing.
 */
async function allowMicrophone(): Promise<void> {
  await untilWidth(480);
  await press('Allow', 'Allowed');
  await press('Continue', 'Hold while you speak');
  await untilWidth(1000);
}

async function holdAndSpeak(
  hotkey: string,
  microphone: string,
  meanwhile?: () => Promise<unknown>,
): Promise<number> {
  // Marks the end of the log before the key goes down, so that a "Recording started" from an
  // earlier dictation does not count. The mark is returned, and the caller can look for later
  // messages of this same dictation.
  const from = orvane.log.length;
  await desktop.run('xdotool', ['keydown', hotkey]);
  await orvane.waitFor('Recording started', from);
  await meanwhile?.();
  // Played only after the recording has begun, or the first words would be lost. The key stays
  // down until the recording is done, as letting go sooner could cut the end.
  await desktop.run('paplay', ['-d', microphone, join(desktop.home, 'greeting.wav')]);
  await orvane.untilRecorded();
  await desktop.run('xdotool', ['keyup', hotkey]);
  return from;
}

async function tryIt(hotkey: string): Promise<string> {
  await panel.locator('textarea:focus').waitFor();
  // The service answers in order, so by now it knows of the test dictation
  await bridgeOf(() => panel).getAppVersion();
  // The picture is taken while the key is held and before any sound is played, so the page is
  // still listening.
  await holdAndSpeak(hotkey, USUAL_MICROPHONE, () => see('Listening').then(() => look('listening')));
  await see('Orvane types wherever your cursor is');
  return field('New message').inputValue();
}

/**
 * The third width, 1200, belongs to the main window; seeing it means that the setup has been left.
 */
async function finish(): Promise<void> {
  await press('Start using Orvane');
  await orvane.waitFor('Ready for input');
  await untilWidth(1200);
}

async function dictateElsewhere(hotkey: string, microphone = USUAL_MICROPHONE): Promise<string> {
  const closeField = await openTextField(desktop);
  // The argument is worked out first: the greeting is spoken, then the paste is looked for from
  // the log position where this dictation began. The text field was opened before that so it can
  // receive the paste.
  await orvane.waitFor('Paste successful', await holdAndSpeak(hotkey, microphone));
  return closeField();
}

const row = (name: string | RegExp) => panel.getByRole('treeitem', { name }).first();
/**
 * The deletion mark comes back as 0 or 1, not as a boolean. The inner join leaves out a note that
 * has no folder.
 */
const notes = () =>
  orvane.rows(`SELECT content, folders.name AS folder, notes.deleted_at IS NOT NULL AS isDeleted
    FROM notes JOIN folders ON folders.id = folder_id`);

async function findTheNote(): Promise<void> {
  await hands.keys('ctrl+k');
  // Without this wait the first letters could go to whatever had the focus before.
  await panel.locator('[role=combobox]:focus').waitFor();
  await hands.type('stoves\n');
  await panel.getByRole('textbox').getByText('Buy two stoves').waitFor();
  // It gives the focus back when it has faded away
  await panel.locator('[role$=dialog]').waitFor({ state: 'detached' });
}

/** Writes it, moves it, finds it, deletes it and restores it. */
async function writeANote(): Promise<void> {
  const text = panel.getByRole('textbox', { name: 'Note text' });
  await press('New note');
  // A new note listens at once
  await press(/^Stop/);
  await click(text);
  await text.and(panel.locator(':focus')).waitFor();
  await hands.type('Buy two stoves');
  // The list must have this length as well, so a second, stray note would fail here.
  await expect.poll(notes).toMatchObject([{ content: 'Buy two stoves' }]);
  // The last argument waits until the folder shows that it accepts the drop. Whether the note
  // really moved is checked at the end of the test, where its folder must be Videos.
  await hands.drag(row('Buy two stoves'), row('Videos'), () =>
    row('Videos').and(panel.locator('[data-drop]')).waitFor(),
  );

  // Leaves the note first; otherwise its text would already be on the page and finding it would
  // prove nothing.
  await press('Home');
  await findTheNote();
  await click(row('Buy two stoves'));
  await hands.keys('Delete');
  // The count is part of the row's name, so this click also waits until the deletion has gone
  // through.
  await click(row('Recently deleted, 1 note'));
  await press('Restore Buy two stoves');
  await expect.poll(notes).toMatchObject([{ isDeleted: 0 }]);
}

async function plugInDeskMicrophone(): Promise<void> {
  // Without rewinds, as the desktop's own: a sink that works ahead loses the first words
  const sink = [`sink_name=${DESK_MICROPHONE}`, 'norewinds=1'];
  await desktop.run('pactl', ['load-module', 'module-null-sink', ...sink]);
  // Offers what is played into the sink as a microphone of its own. The description is the name
  // that changeSettings picks from the list, and the inner quotes keep its two words together.
  await desktop.run('pactl', [
    'load-module',
    'module-remap-source',
    `master=${DESK_MICROPHONE}.monitor`,
    'source_name=desk',
    `source_properties='device.description="USB Desk"'`,
  ]);
}

const showPage = (id: string) => click(panel.locator(`[data-section-id=${id}]`));
const selectOf = (anchor: string) => panel.locator(`#${anchor}`).getByRole('combobox');

async function choose(anchor: string, option: string): Promise<void> {
  await click(selectOf(anchor));
  await click(panel.getByRole('option', { name: option, exact: true }));
  // An open list could still take the next click.
  await panel.getByRole('listbox').waitFor({ state: 'detached' });
}

/** The language comes last: nothing after it may go by an English text. */
async function changeSettings(): Promise<void> {
  await press('Settings');
  await showPage('shortcuts');
  // The button's name carries the current key, so this relies on F9 having been chosen in the
  // setup. "Change F10" then proves that the new key was accepted.
  await press('Change F9');
  await panel.locator('[data-capturing]').waitFor();
  await hands.keys('F10');
  await button('Change F10').waitFor();
  await showPage('dictation');
  await choose('microphone', 'USB Desk');
  await showPage('general');
  await click(panel.getByRole('radio', { name: 'Dark' }));
  await choose('ui-language', 'Deutsch');
}

/** Both windows are dark and German, and the new hotkey takes what is said into the new microphone. */
async function expectChangedSettings(): Promise<void> {
  for (const page of [panel, await orvane.window('pill')]) {
    await page.locator('html.dark[lang=de]').waitFor({ state: 'attached' });
  }
  // The greeting goes into the desk microphone's sink alone, so a recording from the usual
  // microphone would not contain the word.
  expect(await dictateElsewhere('F10', DESK_MICROPHONE)).toMatch(HEARD);
}

const dictationsAtHome = () => panel.locator('main q').allTextContents();

it('the first ten minutes, without an account and without a network', async () => {
  await plugInDeskMicrophone();
  await start({ script: true });
  // Pressed before the microphone has been allowed; the log is checked afterwards to show that no
  // recording came of it.
  await desktop.key('F8');
  await allowMicrophone();
  expect(orvane.log).not.toContain('Recording started');

  await panel.locator('[data-capturing]').waitFor();
  await hands.keys('F9');
  await panel.getByRole('img', { name: 'F9' }).waitFor();
  // Continue becomes enabled once the key has been taken. The field must be capturing again before
  // the tabs below, which are counted from it: three stops, then Continue, which Return presses.
  await button('Continue').waitFor();
  await panel.locator('[data-capturing]').waitFor();
  // Past the chip with the default, the choice of tap or hold, and Back
  await hands.keys('Tab', 'Tab', 'Tab', 'Tab', 'Return');
  await see('Your setup · 2 of 4');
  await press('Use this computer', 'Ready');
  await look('small-recogniser');

  await orvane.quit();
  await start({ script: true });
  // A width of 1000 instead of 480 shows that the setup goes on where it was left and does not ask
  // for the microphone again.
  await untilWidth(1000);
  await press('Continue', 'The assistant tidies up');
  await press('Skip for now', 'Try it now');
  const said = await tryIt('F9');
  expect(said).toMatch(HEARD);
  await press('Continue', 'Runs on this computer');
  await see(/recognizer/i);
  await look('all-set');
  await finish();
  // The trial dictation made during the setup must appear at home, word for word.
  await expect.poll(dictationsAtHome).toEqual([said]);
  await look('home');
  expect(await stored('onboardingCompleted', 'onboardingSessionV2')).toEqual(['true', null]);

  await writeANote();
  await changeSettings();
  await expectChangedSettings();
  await look('settings');
  await orvane.quit();

  await start({ script: true });
  await orvane.waitFor('Ready for input');
  // Newest first: the dictation made after the settings were changed stands before the one from
  // the setup, and both have outlived the restart.
  await expect.poll(dictationsAtHome).toEqual([expect.stringMatching(HEARD), said]);
  await look('home-again');
  await findTheNote();
  expect(notes()).toEqual([{ content: 'Buy two stoves', folder: 'Videos', isDeleted: 0 }]);
  await expectChangedSettings();
});

/** Serves the next download from where it is asked to, and only as far as it is told. */
function trickle(address: RegExp, content: Uint8Array) {
  // An offset into the whole content, not a count of the bytes in this answer. Since the answer is
  // registered as soon as trickle is called, call it before the step that causes the download; two
  // calls serve two requests in turn.
  let sent = 0;
  const asked = new Promise<{ from: number; body: ReadableStreamDefaultController }>((resolve) => {
    server.answerNext(address, ({ headers }) => {
      // Without a range header this is 0 and the answer is a plain 200. For "bytes=30-" and 100
      // bytes of content it is 30: status 206, range "bytes 30-99/100" and a length of 70.
      const from = Number(/\d+/.exec(headers.get('range') ?? '')?.[0] ?? 0);
      const range = { 'content-range': `bytes ${from}-${content.length - 1}/${content.length}` };
      return new Response(new ReadableStream({ start: (body) => resolve({ from, body }) }), {
        status: from > 0 ? 206 : 200,
        headers: { 'content-length': String(content.length - from), ...(from > 0 && range) },
      });
    });
  });
  return {
    from: async () => (await asked).from,
    /** Progress is told only now and then, so single bytes follow until the page shows it. */
    async upTo(percent: number): Promise<void> {
      const { from, body } = await asked;
      const send = (end: number) => {
        // A resumed answer must not repeat what the app already has. With 100 bytes, a start at 30
        // and nothing sent yet, 60 percent sends bytes 30 to 59.
        body.enqueue(content.subarray(Math.max(from, sent), end));
        sent = end;
      };
      send(Math.ceil((content.length * percent) / 100));
      // The end is not awaited on the page here; the caller waits for the downloads card to go.
      if (percent === 100) return body.close();
      const isShown = () => {
        send(sent + 1);
        return panel
          .getByText(new RegExp(`^${percent}%`))
          .first()
          .isVisible();
      };
      await expect.poll(isShown, { interval: 200 }).toBe(true);
    },
    // Breaks the stream instead of closing it, so the app sees a failed transfer and not a short
    // but finished file.
    cut: async () => (await asked).body.error(new Error('The line is down')),
  };
}

const startDownloading = () => start({ env: { ...server.env, ORVANE_DOWNLOAD_URL: server.localUrl } });

async function chooseThisComputer(): Promise<void> {
  await allowMicrophone();
  await press('Continue', 'Your setup');
  await press('Use this computer', 'Recommended');
}

async function failToDownload(): Promise<void> {
  // Answers one request only, so a later download is not affected.
  server.answerNext(/\/models\//, () => new Response(null, { status: 503 }));
  await press('Download', /Download failed/i);
}

it('a download that is slow, cancelled, failed and resumed', async () => {
  await startDownloading();
  await chooseThisComputer();
  await see(/^Show all/);
  // Counting does not wait, hence the wait for the list above: on a page not yet drawn, 0 would
  // mean nothing. Until a model is under way there must be no enabled button that leads on.
  expect(
    await panel.getByRole('button', { name: /^(Continue|Skip for now)$/, disabled: false }).count(),
  ).toBe(0);

  const speech = trickle(/\/models\//, new Uint8Array(100_000));
  await press('Download');
  await speech.upTo(20);
  await speech.upTo(40);
  await see(/^40% · \d+ (s|min)$/);
  await look('downloading');
  await press(/^Cancel download of/);
  await panel.getByRole('progressbar').waitFor({ state: 'detached' });

  await failToDownload();
  await look('download-failed');
  await press('OK');
  await press('Skip for now', 'The assistant tidies up');

  const model = makeLanguageModel('Tidied.');
  // Both answers are in place before the download starts, since the second request follows the cut
  // without another press.
  const [first, second] = [trickle(/\.gguf$/, model), trickle(/\.gguf$/, model)];
  await press('Download');
  await first.upTo(30);
  await first.cut();
  await second.upTo(60);
  // The single bytes sent while waiting push the start slightly past 30 percent. By default
  // toBeCloseTo allows a difference of less than 0.005, which leaves room for them.
  expect((await second.from()) / model.length).toBeCloseTo(0.3);
  // There is no speech model to try
  await press('Continue', 'Almost there');
  await see('Dictation still needs a model.');
  await look('still-downloading');
  await finish();
  const card = panel.getByRole('region', { name: 'Model downloads' });
  await card.getByText('60%').waitFor();
  await look('downloads-card');
  await press('Chat');
  const question = await field('Type a message...').boundingBox();
  // The card's lower edge must lie above the message field, so that it does not cover the place
  // for typing.
  const { y = 0, height = 0 } = (await card.boundingBox()) ?? {};
  expect(y + height).toBeLessThan(question?.y ?? 0);
  // At 60 percent the model must not be chosen yet. After the last byte it is, and both notes of
  // unfinished work are gone.
  expect(await stored('cleanupModel')).not.toContain('lfm2.5-1.2b-instruct-q4_k_m');

  await second.upTo(100);
  await card.waitFor({ state: 'detached' });
  expect(await stored('cleanupModel', 'localSetupPending', 'pendingLocalModelSelectionsV1')).toEqual([
    'lfm2.5-1.2b-instruct-q4_k_m',
    null,
    null,
  ]);
});

it('a model that is added only after the first run, and comes only after the next start', async () => {
  await startDownloading();
  await chooseThisComputer();
  await failToDownload();
  await press('OK');
  await press('Skip for now', 'The assistant tidies up');
  // A second press at one place would be a double click
  await button('Skip for now').focus();
  await hands.keys('Return');
  await see(/Add one in Settings › Models/);
  await finish();

  const model = makeLanguageModel('Tidied.');
  const [first, second] = [trickle(/\.gguf$/, model), trickle(/\.gguf$/, model)];
  await press('Settings');
  await showPage('models');
  await click(panel.locator('#add-language').getByRole('button', { name: 'Download' }).first());
  await first.upTo(30);
  await look('added-model');
  // Quits with the file at 30 percent. The second answer then serves the request that comes after
  // the next start, without anyone pressing Download again.
  await orvane.quit();

  await startDownloading();
  await orvane.waitFor('Ready for input');
  await second.upTo(100);
  await panel.getByRole('region', { name: 'Model downloads' }).waitFor({ state: 'detached' });
  await press('Settings');
  await showPage('models');
  await panel.locator('#installed').getByText('Tidy up').waitFor();
  const models = await stored('cleanupModel', 'dictationAgentModel', 'chatAgentModel');
  expect(new Set(models).size).toBe(1);
  await look('added-model-in-use');
});

it("the user's own server, by its bare address and with a key", async () => {
  // What is heard differs from the reply on purpose: "um" is missing from the expected text, so a
  // result that skipped the clean-up would fail.
  Object.assign(server.world, {
    models: ['ears', 'brain'],
    heard: 'um we meet at noon',
    reply: () => ({ text: 'We meet at noon.' }),
  });
  await start({ env: server.env });
  await allowMicrophone();
  await press('Continue', 'Your setup');
  await press('Connect it', 'Connect your model server');
  await fillIn('Server address', server.localUrl);
  await fillIn('Model', 'ears');
  await press('Test connection', 'Connected.');
  await press('Continue');

  // Both steps have fields with the same labels, so without this wait the address could be typed
  // into the step before.
  await panel.locator('[aria-current=step]', { hasText: 'Assistant' }).waitFor();
  await fillIn('Server address', CUSTOM_HOST);
  await fillIn('Model', 'brain');
  // The first try goes without a key and must be refused; the same address and model then pass
  // once the key is filled in.
  await press('Test connection', 'The provider rejected these credentials.');
  await press('Needs a key?');
  await fillIn('API key (optional)', KEYS['custom-transcription']);
  await press('Test connection', 'Connected.');
  await look('connected');
  await press('Continue', 'Try it now');

  // The server refuses a clean-up that comes without its key
  expect(await tryIt('F8')).toBe('We meet at noon.');
  await press('Continue', 'Runs on your model server');
  await finish();
  expect(await dictateElsewhere('F8')).toBe('We meet at noon.');
  // The key must not lie readable in the page's storage, under any name.
  expect(await panel.evaluate('JSON.stringify(localStorage)')).not.toContain(KEYS['custom-transcription']);
  expect(server.world.complaints).toEqual([]);
});

it("the maker's cloud, in a build that has one", async () => {
  const cloud = await startStandInCloud();
  // Registered right after the start, so the cloud is stopped even if a later step fails.
  onTestFinished(cloud.stop);
  // Set up before signing in, so that the address the app opens is caught.
  const nextAddress = playBrowser(desktop);
  await start({ env: cloud.env });
  await see('Already use Orvane?');
  await look('welcome');
  await allowMicrophone();
  // Five steps here, where the build without a cloud counts four: the offer of the cloud is a step
  // of its own.
  await press('Continue', 'Your setup · 2 of 5');
  await look('cloud-choice');
  await press('Continue with Orvane Cloud', 'Orvane Cloud · 3 of 5');
  await look('cloud-offer');
  await press('Sign in', `We opened ${new URL(cloud.url).host}`);
  await look('cloud-waiting');
  // Plays the user who completes the sign-in in his browser. The address must already have a
  // query, because the email is joined on with an ampersand.
  await fetch(`${await nextAddress()}&email=ada@example.org`);
  await see('ada@example.org');
  await look('cloud-signed-in');
  await press('Continue', 'Models · 4 of 5');
  expect(await stored('noteFormattingProvider', 'chatAgentProvider')).toEqual(['orvane', 'orvane']);
});
