/*
 * Takes dictations, translations, selection edits and chats through the language models of several
 * providers, all played by one local server. A test sets the settings and the server's answer with
 * choose, speaks a recorded file while a key is used, and reads what ends up in another program's
 * text field. The server hands back a fixed transcript whatever the sound says, and the questions
 * it receives are kept for the checks. The desktop, the server and the application live through
 * all the tests, and the one about loaded scripts needs the dictations that run before it.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { TranscriptionItem } from '../../src/shared/bridge/history.ts';
import type { StoredSettings } from '../../src/window/settings/table/index.ts';
import { KEYS } from '../servers/providers/accounts.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { type ModelQuestion, type ModelReply, refusal } from '../servers/providers/routes.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * What the server claims to have heard. The recording itself says only "Shorter.", so this text in
 * a result proves that it came by way of the server.
 */
const SPOKEN = 'um so make it uh shorter';
const CLEANED = 'So, make it shorter.';
/**
 * The keys for the assistant and the translation are handed over in the environment at launch. The
 * one for dictation is not, so it has to be the key that the application listens to by itself.
 */
const KEY = { dictation: 'F8', assistant: 'F9', translation: 'F7' };
const ASSISTANT = {
  dictationAgentMode: 'providers',
  dictationAgentProvider: 'openai',
  dictationAgentModel: 'gpt-5.5',
} as const;

let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let speech: string;
/**
 * Taken at the end of the setup, before any dictation, as it cannot be had later.
 */
let loadedAtStart: string[];
/**
 * Emptied by choose and filled by the reply it installs. A test that sets its own reply, like the
 * chat below, records nothing here.
 */
let questions: ModelQuestion[];

/** The names of the scripts that the pill has loaded. */
const loadedScripts = async () =>
  (await orvane.window('pill')).evaluate(() =>
    performance.getEntriesByType('resource').map(({ name }) => name),
  );

beforeAll(async () => {
  [desktop, providers] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  providers.world.heard = SPOKEN;
  speech = join(desktop.home, 'speech.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', 'Shorter.', '-o', speech]);
  orvane = await launchOrvane(desktop, {
    env: {
      ...providers.env,
      ORVANE_LOG_LEVEL: 'debug',
      VOICE_AGENT_KEY: KEY.assistant,
      TRANSLATION_KEY: KEY.translation,
    },
  });
  const { bridge } = orvane;
  await Promise.all([
    bridge.saveOpenAIKey(KEYS.openai),
    bridge.saveAnthropicKey(KEYS.anthropic),
    bridge.saveGeminiKey(KEYS.gemini),
    bridge.saveGroqKey(KEYS.groq),
    bridge.saveOpenrouterKey(KEYS.openrouter),
    bridge.saveCortiKey(KEYS.corti),
  ]);
  // A button on the page means that the pill has been drawn. Listed earlier, the scripts of its
  // start could be incomplete.
  await (await orvane.window('pill')).getByRole('button').first().waitFor();
  loadedAtStart = await loadedScripts();
});
// The server notes what it finds wrong with a request instead of throwing, so each test also has
// to end without complaints.
afterEach(() => expect(providers.world.complaints).toEqual([]));
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

/**
 * The reset comes first, then the recorder of questions, and the settings last, so that no
 * question under the new settings meets an old reply. The caller's settings are spread last and
 * win over the ones for transcription.
 */
async function choose(settings: Partial<StoredSettings>, reply: (question: ModelQuestion) => ModelReply) {
  providers.reset();
  questions = [];
  providers.world.reply = (question) => {
    questions.push(question);
    return reply(question);
  };
  await orvane.choose({
    transcriptionMode: 'self-hosted',
    useLocalWhisper: false,
    remoteTranscriptionUrl: `${providers.localUrl}/v1`,
    ...settings,
  });
}

/**
 * The server's address goes along for each provider, so the 'custom' row in the table below needs
 * no settings of its own.
 */
const cleanedBy = (cleanupProvider: string, cleanupModel: string) =>
  ({
    cleanupMode: 'providers',
    cleanupProvider,
    cleanupModel,
    cleanupCloudBaseUrl: providers.localUrl,
  }) as const;
const pillText = async () => (await orvane.window('pill')).locator('body').innerText();
/**
 * Undefined while the table is empty, which a polled check simply tries again.
 */
const latest = () =>
  orvane.rows<TranscriptionItem>('SELECT * FROM transcriptions ORDER BY id DESC LIMIT 1')[0];

/** What stands in another program's field afterwards. Notices are read before that, as they leave soon. */
async function dictate(key = KEY.dictation, readNotice?: () => Promise<unknown>): Promise<string> {
  // The field is opened before the key is used, so that it is the program in front when the text
  // is pasted.
  const closeField = await openTextField(desktop);
  // The argument is worked out first: the speaking is done before the wait begins, and what say
  // returned tells the wait where it belongs.
  await orvane.waitFor('Paste successful', await orvane.say(speech, key));
  await readNotice?.();
  return closeField();
}

/** A field in which the last two words are selected. */
async function openSelection(): Promise<() => Promise<string>> {
  const closeField = await openTextField(desktop);
  await desktop.run('xdotool', ['type', 'Keep this: rather wordy']);
  // Each press extends the selection by a word to the left: first "wordy", then "rather wordy".
  await desktop.run('xdotool', ['key', 'ctrl+shift+Left', 'ctrl+shift+Left']);
  // Marked text shows up in the primary selection of X. Waiting for it makes sure that the marking
  // is done before anyone speaks.
  await expect.poll(() => desktop.run('xsel', ['--output', '--primary'])).toBe('rather wordy');
  return closeField;
}
/**
 * The system prompt carries a marker that the model has to write at the end of a rewrite. It is
 * read from each question, and a reply without it counts as unfinished.
 */
const markerOf = ({ system }: ModelQuestion) => /__ORVANE_SELECTION_COMPLETE_[\w-]+__/.exec(system)?.[0];

it.each([
  ['openai', 'gpt-5.6-luna'],
  ['anthropic', 'claude-sonnet-5'],
  ['gemini', 'gemini-3.5-flash'],
  ['groq', 'openai/gpt-oss-20b'],
  ['openrouter', 'qwen/qwen3-32b'],
  ['corti', 'corti-s1-instant'],
  ['custom', 'own-model'],
])('has %s clean up a dictation', async (provider, model) => {
  await choose(cleanedBy(provider, model), () => ({ text: CLEANED }));
  expect(await dictate()).toBe(CLEANED);
  expect(questions).toMatchObject([{ user: expect.stringContaining(`<transcript>\n${SPOKEN}\n`) }]);
  // The row may be written a moment after the paste, hence the poll.
  await expect.poll(latest).toMatchObject({ text: CLEANED, raw_text: SPOKEN });
});

// Compares the scripts loaded at the start with those present after the dictations of the test
// above, and cannot run without them.
it('loads nothing of this before the first dictation, and no client kit for one', async () => {
  const afterDictation = await loadedScripts();
  // Fetches the scripts inside the page, where their addresses hold, and joins their text into one
  // string to search.
  const sources = (names: string[]) =>
    orvane
      .window('pill')
      .then((pill) =>
        pill.evaluate(
          async (addresses) =>
            (await Promise.all(addresses.map(async (address) => (await fetch(address)).text()))).join(),
          names,
        ),
      );
  const scripts = (names: string[]) => names.filter((name) => name.endsWith('.js'));
  const [atStart, later] = [await sources(scripts(loadedAtStart)), await sources(scripts(afterDictation))];
  // The first mark turns from false to true once a dictation has loaded the code for models. The
  // second is the name of an error in the AI SDK, and it has to stay false in both.
  const holds = (source: string) =>
    ['PROVIDER_SELECTION', 'AI_APICallError'].map((mark) => source.includes(mark));
  expect([holds(atStart), holds(later)]).toEqual([
    [false, false],
    [true, false],
  ]);
});

/** Runs in the page: a chat with one tool, through the module that the last dictation has loaded. */
const chatInPage = (provider: string, model: string) => `(async () => {
  const { name } = performance.getEntriesByType('resource').find(({ name }) => /\\/reasoning-[^/]+\\.js$/.test(name));
  // The build shortens the names of what the module exports
  const exported = Object.values(await import(name));
  const reasoningService = exported.map((value) => value?.reasoningService ?? value).find((value) => value?.streamChat);
  const clock = {
    name: 'clock',
    description: 'Tells the time',
    parameters: { type: 'object', properties: {}, required: [], additionalProperties: false },
    execute: async () => ({ success: true, data: { time: 'noon' }, displayText: 'Looked' }),
  };
  const request = {
    ...${JSON.stringify({ provider, model })},
    turns: [{ role: 'user', content: 'What time is it?' }],
    config: { systemPrompt: 'Help.', disableThinking: true, webSearch: true },
    tools: [clock],
  };
  const events = await Array.fromAsync(reasoningService.streamChat(request, new AbortController().signal));
  return events.map(({ text, outcome }) => text ?? outcome?.result ?? '').join('');
})()`;

it.each([
  ['openai', 'gpt-5.6-luna'],
  ['anthropic', 'claude-sonnet-5'],
  ['gemini', 'gemini-3.5-flash'],
  ['groq', 'openai/gpt-oss-20b'],
  ['openrouter', 'qwen/qwen3-32b'],
])('streams a chat with %s, whose kit calls a tool and never holds the key', async (provider, model) => {
  // The first question has no tool result and is answered with a call of the clock. The second
  // brings back the time as JSON, and the answer is built from it: "Looked" from the tool, then ":
  // it is noon.".
  providers.world.reply = ({ toolResults: [told] }) =>
    told ? { text: `: it is ${JSON.parse(told).time}.` } : { toolCall: { name: 'clock', input: {} } };
  expect(await (await orvane.window('pill')).evaluate(chatInPage(provider, model))).toBe(
    'Looked: it is noon.',
  );
});

// The reply of the refused case is never reached, as the server turns that request down. In the
// empty case there is text, but nothing outside the model's thinking.
it.each<[string, ModelReply, string]>([
  ['a refused', {}, 'rejected the API key'],
  ['a cut-off', { text: 'So, make', cutOff: true }, 'ran out of room'],
  ['an empty', { text: '<think>Hm.</think>' }, 'empty reply'],
])('pastes the spoken words after %s answer, and says so', async (kind, reply, notice) => {
  await choose(cleanedBy('groq', 'openai/gpt-oss-20b'), () => reply);
  // Comes after choose, because that resets the server. The refusal quotes the key on purpose, so
  // that the check further down has something that could leak.
  if (kind === 'a refused')
    providers.answerNext(/groq/, () => refusal(401, `Incorrect API key: ${KEYS.groq}`));
  const readNotice = async () => {
    // Looked at once more, it may have left
    const told = await vi.waitFor(async () => {
      // The text that held the notice is returned, and the checks after it use that same text.
      const text = await pillText();
      expect(text).toContain(notice);
      return text;
    });
    expect(told).toContain('Original dictation pasted without AI cleanup.');
    expect(told + orvane.log).not.toContain(KEYS.groq);
  };
  expect(await dictate(KEY.dictation, readNotice)).toBe(SPOKEN);
});

const TRANSLATION = {
  useDictationTranslation: true,
  translationMode: 'providers',
  translationProvider: 'anthropic',
  translationModel: 'claude-haiku-4-5',
  translationTargetLanguage: 'de',
} as const;

it('cleans up with one provider and translates with another', async () => {
  // Two questions reach the same reply, and the system prompt tells them apart. The translation
  // comes second and has to be given the cleaned text, not the spoken one.
  await choose({ ...cleanedBy('openai', 'gpt-5.5'), ...TRANSLATION }, ({ system }) => ({
    text: system.includes('into German') ? 'Mach es kürzer.' : CLEANED,
  }));
  expect(await dictate(KEY.translation)).toBe('Mach es kürzer.');
  expect(questions[1]?.user).toBe(CLEANED);
});

it('pastes the spoken words in place of half a translation', async () => {
  // With the cleanup off, the spoken words are the only whole text left to paste.
  await choose({ useCleanupModel: false, ...TRANSLATION }, () => ({ text: 'Mach es', cutOff: true }));
  const readNotice = () => expect.poll(pillText).toMatch(/translation/i);
  expect(await dictate(KEY.translation, readNotice)).toBe(SPOKEN);
});

it('rewrites what is selected in another program, with a picture of the screen', async () => {
  // The marker follows the rewrite directly, and the pasted "brief" shows that it has been cut off
  // again.
  await choose({ ...ASSISTANT, voiceAgentScreenContext: true }, (question) => ({
    text: `brief${markerOf(question)}`,
  }));
  const closeField = await openSelection();
  await orvane.waitFor('Paste timing', await orvane.say(speech, KEY.assistant));
  expect(await closeField()).toBe('Keep this: brief');
  const [{ user, picture = '' }] = questions as [ModelQuestion];
  expect(JSON.parse(user)).toEqual({ spokenInstruction: SPOKEN, selectedText: 'rather wordy' });

  const file = join(desktop.home, 'screen.jpg');
  writeFileSync(file, Buffer.from(picture, 'base64'));
  const facts = await desktop.run('ffprobe', [
    '-v',
    'error',
    '-show_entries',
    'stream=codec_name,width',
    '-of',
    'csv=p=0',
    file,
  ]);
  // ffprobe calls a JPEG "mjpeg", so a picture 1920 wide reads "mjpeg,1920". Four digits rule out
  // a thumbnail and an empty file.
  expect(facts.trim()).toMatch(/^mjpeg,\d{4}$/);
});

it('leaves the selection alone when its rewrite does not come to its end, and shows that beside it', async () => {
  // There is no marker, so this counts as a rewrite that broke off. The word boundary in the
  // pattern below makes sure that just these three letters are shown.
  await choose(ASSISTANT, () => ({ text: 'bri' }));
  const closeField = await openSelection();
  await orvane.say(speech, KEY.assistant);
  await expect.poll(pillText).toMatch(/Selection edit not applied\s+bri\b/);
  // The panel has taken the keys for another question
  const pill = await orvane.window('pill');
  await pill.getByRole('button', { name: 'Close' }).click();
  await orvane.untilIdle();
  // The field's window is brought to the front again before it is closed and read.
  await desktop.run('xdotool', ['windowactivate', '--sync', await desktop.window('zenity')]);
  expect(await closeField()).toBe('Keep this: rather wordy');
});

it('shows a rewrite that came when its selection had gone, beside a user who types on', async () => {
  await choose(ASSISTANT, (question) => {
    // Runs while the question is still open and blocks until the typing is over. The selected
    // words have thus been replaced by "new" before the answer leaves the server.
    execFileSync('xdotool', ['type', 'new'], { env: desktop.env });
    return { text: `brief${markerOf(question)}` };
  });
  const closeField = await openSelection();
  await orvane.say(speech, KEY.assistant);
  const pill = await orvane.window('pill');
  await pill.getByRole('region', { name: 'Voice Assistant' }).getByText('brief').waitFor();
  expect(await closeField()).toBe('Keep this: new');
});
