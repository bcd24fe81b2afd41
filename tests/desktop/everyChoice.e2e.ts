// Whatever somebody chooses in the first run, every job goes by it, or he is told there what can't.
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { cloudProviders } from '../../src/shared/config/modelRegistry/cloudProviders.ts';
import { transcriptionProviders } from '../../src/shared/config/modelRegistry/transcriptionProviders.ts';
import { CORTI_CLIENT_ID, CUSTOM_HOST, KEYS, LOOPBACK } from '../servers/providers/accounts.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { dropFiles } from './dropFiles.ts';
import { onSmallRecogniser } from './meetingRecorder.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * Both what is spoken and what each language model answers. The server hears it with an `um` in
 * front, so a text without that has been tidied.
 */
const TIDIED = 'We meet at noon.';
const NEEDS_MODEL = 'Some things still need a model';
// One case goes through the first run and then does up to six jobs, each with waits of its own.
vi.setConfig({ testTimeout: 300_000 });

let desktop: VirtualDesktop;
let server: ProviderServer;
let orvane: Orvane;
let panel: Page;
let speech: string;

/**
 * Disabled buttons don't match, so a click waits until the button can be used.
 */
const button = (name: string | RegExp) =>
  panel.getByRole('button', { name, exact: true, disabled: false }).first();
const field = (name: string) => panel.getByLabel(name, { exact: true });
const see = (text: string | RegExp) => panel.getByText(text).first().waitFor();
const goTo = (view: string) => panel.locator('.panel-sidebar').getByRole('button', { name: view }).click();

beforeAll(async () => {
  [desktop, server] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  // The server offers every model that the application lists for a provider, and two names of its
  // own, `ears` and `brain`, for whoever enters a server by hand.
  const listed = [...transcriptionProviders, ...cloudProviders].flatMap(({ models }) => models);
  server.world.models = ['ears', 'brain', ...listed.map(({ id }) => id)];
  server.world.heard = 'um we meet at noon';
  server.world.reply = () => ({ text: TIDIED });
  speech = join(desktop.home, 'speech.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', TIDIED, '-o', speech]);
  const { env } = await onSmallRecogniser(desktop, server.env);
  orvane = await launchOrvane(desktop, { panel: true, firstRun: 'as-it-is', env });
  panel = await orvane.window('control-panel');
  panel.setDefaultTimeout(60_000);
  await button('Allow').waitFor();
});
// All failures share one picture, so the last one stays.
afterEach(async ({ task }) => {
  if (task.result?.state === 'fail') await panel.screenshot({ path: 'build/pictures/every-choice.png' });
});
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), server?.stop()]);
});

/** The first run, from where it asks what shall do the work. */
async function beginAnew(): Promise<void> {
  // The stored state of somebody who has permissions and hotkey behind him, so that the page opens
  // at the choice of a setup.
  const session = {
    version: 2,
    currentStepId: 'setup-choice',
    history: ['permissions', 'dictation-hotkey'],
    setupMode: null,
    resume: { dictationHotkeyConfirmed: true },
  };
  await panel.evaluate((stored) => {
    localStorage.clear();
    localStorage.setItem('onboardingSessionV2', stored);
    localStorage.setItem('notesOnboardingComplete', 'true');
  }, JSON.stringify(session));
  // Both pages are loaded again, since what they have already read from the storage would
  // otherwise stay in use.
  for (const page of [await orvane.window('pill'), panel]) await page.evaluate('location.reload()');
  await button('Connect it').waitFor();
}

/**
 * Goes on after the test has reported a connection, so each step of the first run proves its
 * entries before the next begins.
 */
async function connect(fill: () => Promise<unknown>): Promise<void> {
  await fill();
  await button('Test connection').click();
  await see(/^Connected\./);
  await button('Continue').click();
}

const fillIn = async (entries: Record<string, string>) => {
  for (const [label, value] of Object.entries(entries)) await field(label).fill(value);
};
/**
 * Answers a function instead of acting, so that `connect` can fill the form when its step is on
 * the screen.
 */
const pick = (provider: string, credentials: Record<string, string>) => async () => {
  await panel.getByRole('combobox').first().click();
  await panel.getByRole('option', { name: provider }).click();
  await fillIn(credentials);
};
/**
 * The field for the key appears after a click, which is left out for a server without one.
 */
const enter = (address: string, model: string, key?: string) => async () => {
  await fillIn({ 'Server address': address, Model: model });
  if (!key) return;
  await button('Needs a key?').click();
  await fillIn({ 'API key (optional)': key });
};
/**
 * The steps for speech and assistant have the same controls. Without this wait the second entries
 * could land in the form of the first step.
 */
const assistantStep = () => panel.locator('[aria-current=step]', { hasText: 'Assistant' }).waitFor();

/**
 * The named provider gets the speech, while the assistant is OpenAI in each case. That is why the
 * jobs of a language model are expected just where the speech is OpenAI's too.
 */
async function useProvider(name: string, credentials: Record<string, string>): Promise<void> {
  await button(/API key/).click();
  await connect(pick(name, credentials));
  await assistantStep();
  await connect(pick('OpenAI', { 'API key': KEYS.openai }));
  await button('Skip').click();
}

async function useServer(address: string, key?: string): Promise<void> {
  await button('Connect it').click();
  await connect(enter(address, 'ears', key));
  await assistantStep();
  await connect(enter(address, 'brain', key));
  await button('Skip').click();
}

/**
 * Skips the assistant, which leaves the chat without a model.
 */
async function useThisComputer(): Promise<void> {
  await button('Use this computer').click();
  await button('Continue').click();
  await see('The assistant tidies up');
  await button('Skip for now').click();
  await button('Skip').click();
}

/**
 * Accepts the server's tidy text and also a small recogniser that mishears the verb: `We meet at
 * noon.` and `we met at noon` pass, `um we meet at noon` doesn't.
 */
async function dictates(): Promise<void> {
  const closeField = await openTextField(desktop);
  await orvane.waitFor('Paste successful', await orvane.say(speech));
  expect(await closeField()).toMatch(/^we m.* at noon\.?$/i);
}

/**
 * Needs a dictation in the history, so it comes after `dictates` in the lists of jobs.
 */
async function hearsAgain(): Promise<void> {
  await goTo('Home');
  await button('More actions').click();
  await panel.getByRole('menuitem', { name: 'Re-transcribe' }).click();
  await see('Transcription updated');
}

async function beginMeeting(): Promise<void> {
  await button('New note').click();
  await button(/^Stop/).waitFor();
}

/**
 * Expects a meeting that is already running, which lets a test change the settings between its
 * beginning and its words.
 */
async function writesItsWords(): Promise<void> {
  await panel.getByRole('tab', { name: 'Transcript' }).click();
  const said = (words: RegExp) => panel.getByRole('tabpanel').getByText(words);
  // A busy machine opens the microphone late. Those who stream give the whole line only after a pause or the end
  const speakOn = () => desktop.speak(speech).then(() => said(/^(um|we m.* at noon\.?)$/i).count());
  // Each round plays the sentence again and then counts lines, and a lone `um` is enough to show
  // that the meeting is heard.
  await expect.poll(speakOn, { timeout: 90_000, interval: 5000 }).toBeGreaterThan(0);
  await button(/^Stop/).click();
  // The whole sentence is asked for after the end, when an unfinished line has been completed.
  await said(/^we m.* at noon/i)
    .first()
    .waitFor();
}

const writesMeetings = () => beginMeeting().then(writesItsWords);

/** The meeting that has just been recorded. */
async function sumsUp(): Promise<void> {
  await button(/^Generate/).click();
  // The newest note has the highest id, so this reads the summary of the meeting that was recorded
  // last.
  const summary = () =>
    orvane.rows<{ enhanced_content: string }>('SELECT enhanced_content FROM notes ORDER BY id DESC')[0];
  await expect.poll(() => summary()?.enhanced_content, { timeout: 60_000 }).toBe(TIDIED);
}

async function takesFiles(): Promise<void> {
  await goTo('Upload');
  const another = button('Upload Another');
  // The result of an earlier upload hides the place for files until this is clicked.
  if (await another.count()) await another.click();
  await dropFiles(button(/^Drop an audio or video file/), [speech]);
  await button('Transcribe').click();
  await see('Transcription complete');
}

async function refusesFiles(): Promise<void> {
  await goTo('Upload');
  await see('No speech model');
}

/** It stands in for the only one that there is. */
const modelFile = () => join(desktop.home, 'models', 'whisper-models', 'ggml-base.bin');

/**
 * The inner function has a name because `at` puts it into its message when a check fails.
 */
const chats = (answer: string) =>
  async function chats(): Promise<void> {
    await goTo('Chat');
    await panel.getByPlaceholder('Type a message...').fill('When do we meet?');
    await panel.keyboard.press('Enter');
    await see(answer);
  };

/** The server on loopback asks for no key, and none was entered for it. */
const keysAtLoopback = () =>
  server.requests.filter(({ url, headers }) => url.hostname === LOOPBACK && headers.has('authorization'));

/**
 * The order matters: transcribing again needs the dictation before it.
 */
const SPEAKS = [dictates, hearsAgain, writesMeetings, takesFiles];
/**
 * The summary follows the meeting directly, while its note is still open.
 */
const ALL = [dictates, hearsAgain, writesMeetings, sumsUp, takesFiles, chats(TIDIED)];
const key = (slot: keyof typeof KEYS) => ({ 'API key': KEYS[slot] });
const CORTI = { 'Client ID': CORTI_CLIENT_ID, 'Client secret': KEYS['corti-client-secret'] };

/** None of the job's words leave this computer. */
const here = (job: () => Promise<void>) => async () => {
  // Requests and streaming sessions are counted together, as speech may leave by either way. One
  // more of any kind fails the job, whatever it was for.
  const before = server.requests.length + server.sessions.length;
  await job();
  expect(server.requests.length + server.sessions.length).toBe(before);
};

// Before there are notes, as their first page goes with the first one
it('keeps dictations on this computer for who has chosen that, and picks a provider for his notes', async () => {
  await beginAnew();
  await useThisComputer();
  await button('Start using Orvane').click();
  // The first run was begun with the notes marked as introduced. Taking the mark away brings their
  // own first page.
  await panel.evaluate(() => localStorage.removeItem('notesOnboardingComplete'));
  await goTo('Notes');
  await see('Configure an AI model');
  await button('Choose a model').click();
  await picker().getByRole('radio', { name: 'On this computer', checked: true }).waitFor();
  await inPicker('radio', /^Qwen/).waitFor();
  await panel.screenshot({ path: 'build/pictures/notes-first-model.png' });
  await inPicker('radio', 'Your API key').click();
  await inPicker('radio', 'OpenAI').click();
  await enterKey(picker(), KEYS.openai);
  await inPicker('radio', /^GPT/).click();
  await inPicker('button', /^Use /).click();
  await see('AI model configured');
  await panel.screenshot({ path: 'build/pictures/notes-first-done.png' });
  await button('Get Started').click();
  await here(dictates)();
  await here(chats('No chat model is set.'))();
  // The meeting itself must send nothing, and its summary has to reach OpenAI afterwards.
  await sumsUpAt(OPENAI, here(writesMeetings))();
});

// Each row has a choice and the jobs that must work after it. The row that deletes the local model
// comes last, since the others would miss the file.
it.each<[string, () => Promise<void>, Array<() => Promise<void>>]>([
  ['OpenAI', () => useProvider('OpenAI', key('openai')), ALL],
  ['Groq', () => useProvider('Groq', key('groq')), SPEAKS],
  ['xAI', () => useProvider('xAI', key('xai')), SPEAKS],
  ['Mistral', () => useProvider('Mistral', key('mistral')), SPEAKS],
  ['Gemini', () => useProvider('Gemini', key('gemini')), SPEAKS],
  ['Corti', () => useProvider('Corti', CORTI), SPEAKS],
  ['Deepgram', () => useProvider('Deepgram', key('deepgram')), SPEAKS],
  ['a server', () => useServer(`${server.localUrl}/v1`), ALL],
  ['a server with a key', () => useServer(`https://${CUSTOM_HOST}/v1`, KEYS['custom-transcription']), ALL],
  ['this computer', useThisComputer, [...SPEAKS, chats('No chat model is set.')]],
  [
    'AssemblyAI and no model for files',
    async () => {
      // Without the local model nothing is left that could transcribe a file, so uploads have to
      // be refused.
      rmSync(modelFile());
      await useProvider('AssemblyAI', key('assemblyai'));
    },
    [dictates, hearsAgain, writesMeetings, refusesFiles],
  ],
])('does with %s what the end of the first run promises', async (_choice, choose, jobs) => {
  await beginAnew();
  await choose();
  await see('You’re all set');
  // The notice about missing models is expected in two rows: `this computer`, which has no
  // assistant, and the one that refuses files. Groq, for example, gives true and so a count of 0.
  const isWhole = jobs.every((job) => job !== refusesFiles) && choose !== useThisComputer;
  await expect.poll(() => panel.getByText(NEEDS_MODEL).count()).toBe(isWhole ? 0 : 1);
  const from = orvane.log.length;
  await button('Start using Orvane').click();
  await orvane.waitFor('Ready for input', from);
  // One after the other, because the jobs share a panel and a microphone and use each other's
  // results.
  for (const job of jobs) await job();
  // The server has found nothing wrong with the requests, and none of them took a key to loopback,
  // which has no entry for one.
  expect([server.world.complaints, keysAtLoopback()]).toEqual([[], []]);
});

const settings = () => panel.getByRole('region', { name: 'Settings' });
const picker = () => panel.getByRole('region', { name: 'Choose a model' });
const inPicker = (role: 'button' | 'radio', name: string | RegExp) =>
  picker().getByRole(role, { name }).first();

async function pickModel(name: string): Promise<void> {
  await picker().getByRole('combobox', { name: 'Search models…' }).fill(name);
  await picker().getByRole('option', { name }).click();
}

async function openSettings(page: string): Promise<void> {
  await goTo('Settings');
  await settings().getByRole('navigation').getByRole('button', { name: page }).click();
}

/**
 * Waits until the settings have gone, so that the next search for a button doesn't find one of
 * theirs.
 */
async function closeSettings(): Promise<void> {
  await settings().getByRole('button', { name: 'Close' }).click();
  await settings().waitFor({ state: 'detached' });
}

/** Picks another place for one job, and leaves the settings. */
async function move(page: string, step: string, place: string, fill: () => Promise<unknown>): Promise<void> {
  await openSettings(page);
  await settings()
    .getByRole('button', { name: `Change ${step}` })
    .first()
    .click();
  // The place is chosen first, as it decides which fields `fill` will find. Nothing counts as
  // chosen until the button `Use` is clicked.
  await inPicker('radio', place).click();
  await fill();
  await inPicker('button', /^Use /).click();
  await closeSettings();
}

/**
 * Types to whatever has the focus, so it relies on the field for the key having it after the
 * click.
 */
async function enterKey(of: Locator, secret: string): Promise<void> {
  await of.getByRole('button', { name: /(Add|Edit) API key/ }).click();
  await panel.keyboard.type(secret);
  await panel.keyboard.press('Enter');
}

/**
 * Works for a provider that dictation uses, because it waits for the warning to name that job.
 */
async function removeKey(provider: string): Promise<void> {
  await openSettings('Models');
  await settings()
    .getByRole('button', { name: `Edit: ${provider}` })
    .click();
  await button('Remove key').click();
  await see(/^In use for: .*Dictation/);
  // The button in the dialog has the same name as the one that opened it, so it is looked for
  // inside the dialog.
  await panel.getByRole('alertdialog').getByRole('button', { name: 'Remove key' }).click();
  await see('No API key');
  await closeSettings();
}

/** The job's words go there, and nowhere else would do. */
const at = (host: string, job: () => Promise<void>) => {
  // Nested checks add up in the name: `dictates at api.anthropic.com at api.groq.com` tells which
  // job and which hosts.
  const name = `${job.name} at ${host}`;
  async function done(): Promise<void> {
    // The lengths mark where this job begins, so that a host asked by an earlier job doesn't
    // count.
    const [requests, sessions] = [server.requests.length, server.sessions.length];
    const asked = () =>
      [...server.requests.slice(requests), ...server.sessions.slice(sessions)].map(({ url }) => url.hostname);
    await job();
    // An answer as that of an earlier chat stands there at once
    await expect.poll(asked, { timeout: 60_000, message: name }).toContain(host);
  }
  // A function's name can't be assigned to, but it can be redefined.
  return Object.defineProperty(done, 'name', { value: name });
};

/** A meeting's texts may be asked for as soon as it has ended. */
const sumsUpAt = (host: string, meets = writesMeetings) =>
  at(host, async function meetsAndSumsUp() {
    await meets();
    await sumsUp();
  });

/**
 * Waits until the application is idle again, so that the next job doesn't begin in the middle of
 * the refusal.
 */
async function refusesToListen(): Promise<void> {
  const pill = await orvane.window('pill');
  await desktop.key('F8');
  await pill.getByText('No API key is set for your transcription provider').waitFor();
  await orvane.untilIdle();
}

const meetingsToAssemblyAi = () =>
  move('Meetings', 'Live transcript', 'Your API key', async () => {
    await inPicker('radio', 'AssemblyAI').click();
    await enterKey(picker(), KEYS.assemblyai);
  });
/**
 * The model is picked after the key has been entered, and by a pattern, so that a new version of
 * it still matches.
 */
const languageModelTo = (page: string, step: string, provider: string, secret: string, model: RegExp) =>
  move(page, step, 'Your API key', async () => {
    await inPicker('radio', provider).click();
    await enterKey(picker(), secret);
    await inPicker('radio', model).click();
  });
const toThisComputer = (page: string, step: string) =>
  move(page, step, 'On this computer', () => inPicker('radio', 'Whisper Base').click());
/**
 * The model comes after the address has been taken over, since the list to pick from depends on
 * the server.
 */
const toServer = (addressField: string, address: string, fillModel: () => Promise<unknown>) => async () => {
  await picker().getByLabel(addressField).fill(address);
  // A window that isn't in front tells no page that a field was left
  await picker().getByLabel(addressField).press('Enter');
  await picker().getByLabel(addressField).blur();
  await fillModel();
};

/**
 * `seeToKey` runs between address and model: it either enters a key or checks what the picker says
 * about the saved one.
 */
const summariesTo = (address: string, seeToKey: () => Promise<unknown>) =>
  move(
    'Meetings',
    'Summary',
    'Your server',
    toServer('Endpoint URL', address, () => seeToKey().then(() => pickModel('brain'))),
  );

const GROQ = 'api.groq.com';
const OPENAI = 'api.openai.com';
const ASSEMBLYAI = 'streaming.assemblyai.com';
const ANTHROPIC = 'api.anthropic.com';
const GEMINI = 'generativelanguage.googleapis.com';

// Lays the ground for the table below, with Groq for speech and OpenAI for language. Run alone,
// the cases there would miss it.
it('begins with one provider for what is said and another for the rest', async () => {
  // Puts back the file that the last choice above has deleted. Empty is enough here, as what
  // counts is that it exists.
  writeFileSync(modelFile(), '');
  await beginAnew();
  await useProvider('Groq', key('groq'));
  await button('Start using Orvane').click();
  await at(GROQ, dictates)();
});

// The changes pile up, and each row also checks jobs that it hasn't touched. Anthropic, chosen in
// the second row, still tidies in the third; uploads moved to loopback in the fourth still go
// there when Groq's key has been removed.
it.each<[string, () => Promise<void>, Array<() => Promise<void>>]>([
  [
    'another provider for meetings',
    meetingsToAssemblyAi,
    [at(GROQ, dictates), sumsUpAt(OPENAI, at(ASSEMBLYAI, writesMeetings)), at(GROQ, takesFiles)],
  ],
  [
    'another provider for what tidies up',
    () => languageModelTo('Dictation', 'Tidy up', 'Anthropic', KEYS.anthropic, /^Claude/),
    [at(GROQ, at(ANTHROPIC, dictates)), at(OPENAI, chats(TIDIED))],
  ],
  [
    'another provider for the chat',
    () => languageModelTo('Assistant', 'Chat', 'Gemini', KEYS.gemini, /^Gemini \d/),
    [at(GEMINI, chats(TIDIED)), at(ANTHROPIC, dictates)],
  ],
  [
    'a server for uploads, by its bare address',
    () =>
      move(
        'Notes and labels',
        'Uploads',
        'Your server',
        toServer('Server URL', server.localUrl, () => picker().getByLabel('Model').fill('ears')),
      ),
    [at(LOOPBACK, takesFiles), at(GROQ, dictates)],
  ],
  [
    'a server with a key for summaries',
    () => summariesTo(`https://${CUSTOM_HOST}/v1`, () => enterKey(picker(), KEYS['custom-transcription'])),
    [sumsUpAt(CUSTOM_HOST), at(GEMINI, chats(TIDIED))],
  ],
  [
    'another server for summaries, which asks for no key',
    () => summariesTo(server.localUrl, () => see('The saved key is for')),
    [sumsUpAt(LOOPBACK)],
  ],
  [
    "dictation's key taken away",
    () => removeKey('Groq'),
    [refusesToListen, at(ASSEMBLYAI, writesMeetings), at(LOOPBACK, takesFiles)],
  ],
  [
    'this computer for dictation',
    () => toThisComputer('Dictation', 'Transcribe'),
    [dictates, hearsAgain, at(LOOPBACK, takesFiles)],
  ],
  [
    'another place for meetings in the middle of one',
    () => beginMeeting().then(() => toThisComputer('Meetings', 'Live transcript')),
    [writesItsWords, writesMeetings],
  ],
])('goes on after a change in the settings: %s', async (_change, choose, jobs) => {
  await choose();
  for (const job of jobs) await job();
  // Matters most after the summaries have moved from the server with a key to the one on loopback:
  // the saved key must not go along.
  expect([server.world.complaints, keysAtLoopback()]).toEqual([[], []]);
});
