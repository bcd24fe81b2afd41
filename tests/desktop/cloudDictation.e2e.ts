/*
 * Dictates one recording through many transcription services, all played by a local server, and
 * compares what is pasted, stored in the database and shown in the pill. A test picks its service
 * with choose, speaks, and then waits for the log, a notice or the newest row. One application and
 * its database serve all tests, so their order counts: the history test hears again the failures
 * that earlier ones left, and the last test quits the application to search its files.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import type { TranscriptionItem } from '../../src/shared/bridge/history.ts';
import type { StoredSettings } from '../../src/window/settings/table/index.ts';
import { CORTI_CLIENT_ID, KEYS } from '../servers/providers/accounts.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { formOf, refusal } from '../servers/providers/routes.ts';
import { startApplication } from './application.ts';
import { handsOn } from './hands.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { untilTrue } from './untilTrue.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * Differs from what the recording says, so a pasted text must have come from the server. It also
 * has letters outside ASCII, which must survive the pasting.
 */
const HEARD = 'Grüße from the cloud.';
const WRONG_KEY = 'a-key-with-a-typo-51c7';
let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let speech: string;

beforeAll(async () => {
  [desktop, providers] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  providers.world.heard = HEARD;
  speech = join(desktop.home, 'speech.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', 'Good morning.', '-o', speech]);
  orvane = await launchOrvane(desktop, {
    env: { ...providers.env, ORVANE_LOG_LEVEL: 'debug' },
    settings: { useCleanupModel: false, showTranscriptionPreview: true, customDictionary: ['Orvane'] },
  });
  const { bridge } = orvane;
  await Promise.all([
    bridge.saveOpenAIKey(KEYS.openai),
    bridge.saveGroqKey(KEYS.groq),
    bridge.saveMistralKey(KEYS.mistral),
    bridge.saveGeminiKey(KEYS.gemini),
    bridge.saveDeepgramKey(KEYS.deepgram),
    bridge.saveAssemblyAIKey(KEYS.assemblyai),
    bridge.saveCortiClientId(CORTI_CLIENT_ID),
    bridge.saveCortiClientSecret(KEYS['corti-client-secret']),
    bridge.saveCustomTranscriptionKey(KEYS['custom-transcription']),
  ]);
});
// Checked after each test, so a complaint of the server fails the test that caused it.
afterEach(() => expect(providers.world.complaints).toEqual([]));
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

/**
 * Settings in the last argument win over the ones above them, as with the self-hosted mode. The
 * server is reset first, so answers planned with answerNext belong after this call.
 */
async function choose(provider: string, model: string, more: Partial<StoredSettings> = {}): Promise<void> {
  providers.reset();
  await orvane.choose({
    transcriptionMode: 'providers',
    useLocalWhisper: false,
    cloudTranscriptionProvider: provider,
    cloudTranscriptionModel: model,
    ...more,
  });
}

/**
 * Undefined while the table is empty, which is why its readers ask with a question mark.
 */
const latest = () =>
  orvane.rows<TranscriptionItem>('SELECT * FROM transcriptions ORDER BY id DESC LIMIT 1')[0];
const pillText = async () => (await orvane.window('pill')).locator('body').innerText();
/** A notice goes away by itself, so a test waits for it before anything else. */
const told = async (notice: string | RegExp) =>
  (await orvane.window('pill')).getByText(notice).first().waitFor();

async function dictated(): Promise<string> {
  // The newest row is noted before speaking. If that is row 4, the poll gives false until row 5 is
  // there, and then its has_audio, which becomes 1 once the recording is kept.
  const before = latest()?.id;
  const closeField = await openTextField(desktop);
  await orvane.waitFor('Paste successful', await orvane.say(speech));
  await expect.poll(() => latest()?.id !== before && latest()?.has_audio).toBe(1);
  return closeField();
}

async function failedDictation(notice: string): Promise<TranscriptionItem> {
  const before = latest()?.id;
  await orvane.say(speech);
  // Comes before the look at the database, since the notice may be gone by the time the row is
  // found.
  await told(notice);
  await expect
    .poll(() => latest()?.id !== before && latest())
    .toMatchObject({ status: 'failed', has_audio: 1 });
  return latest() as TranscriptionItem;
}

it.each([
  ['openai', 'gpt-transcribe', {}, 'audio.webm'],
  ['mistral', 'voxtral-mini-latest', {}, 'audio.webm'],
  ['custom', 'own-model', { cloudTranscriptionBaseUrl: 'https://models.example.org/v1' }, 'audio.wav'],
])('sends a recording to %s and pastes its text', async (provider, model, more, fileName) => {
  await choose(provider, model, more);
  expect(await dictated()).toBe(HEARD);
  // Forms are read from the POST requests alone. The comparison with a list of one also proves
  // that the recording was sent just once.
  const forms = await Promise.all(providers.requests.filter(({ method }) => method === 'POST').map(formOf));
  expect(forms.map((form) => [form.get('model'), (form.get('file') as File).name])).toEqual([
    [model, fileName],
  ]);
});

it("reaches the user's own server without a key", async () => {
  await choose('openai', '', {
    transcriptionMode: 'self-hosted',
    remoteTranscriptionUrl: `${providers.localUrl}/v1`,
  });
  expect(await dictated()).toBe(HEARD);
  // One request, and no authorization header in it, although keys are saved for the other
  // services.
  expect(providers.requests.map(({ headers }) => headers.get('authorization'))).toEqual([null]);
});

it.each([
  ['openai', 'gpt-live-transcribe', 'openai-realtime-streaming'],
  ['deepgram', 'nova-3', 'deepgram-streaming'],
  ['assemblyai', 'universal-3-5-pro', 'assemblyai-streaming'],
  ['gemini', 'gemini-3.5-transcribe-live', 'gemini-streaming'],
  ['corti', 'corti-transcribe', 'corti-streaming'],
])('streams to %s, with the first word in the pill before the end', async (provider, model, source) => {
  await choose(provider, model);
  const pill = await orvane.window('pill');
  // Given as text because it runs in the window. The listener of an earlier run stays, but it adds
  // to the list that is current, so the first entry is still the first word of this run.
  await pill.evaluate('globalThis.previews = []; orvane.onPreviewText((text) => previews.push(text))');
  expect(await dictated()).toBe(HEARD);
  expect(await pill.evaluate('previews[0]')).toBe('Grüße');
  expect(latest()).toMatchObject({ text: HEARD, provider: source, status: 'completed' });
});

it('pastes all that was said when the connection of a stream is cut and comes back', async () => {
  await choose('deepgram', 'nova-3');
  const closeField = await openTextField(desktop);
  const from = orvane.log.length;
  const pill = await orvane.window('pill');
  await pill.evaluate('globalThis.previews = []; orvane.onPreviewText((text) => previews.push(text))');
  await desktop.key('F8');
  await orvane.waitFor('Streaming start timing', from);
  await desktop.speak(speech);
  // The cut must come after some words were heard, or nothing would be there to lose.
  await untilTrue(pill, 'previews.length > 0');
  // Counted before the cut, as the old sessions stay in the list. One more than this means that
  // the application has connected again.
  const broken = providers.sessions.length;
  for (const { socket } of providers.sessions) socket.terminate();
  await expect.poll(() => providers.sessions.length).toBeGreaterThan(broken);
  await desktop.key('F8');
  await orvane.waitFor('Paste successful', from);
  expect(await closeField()).toBe(HEARD);
  await expect.poll(latest).toMatchObject({ text: HEARD, has_audio: 1 });
});

// Two of these refusals share the status 429. Only their wording tells a rate limit from an
// account without credit, and each must lead to its own code and notice.
it.each([
  ['a wrong key', () => orvane.bridge.saveGroqKey(WRONG_KEY), 'INVALID_KEY', 'rejected the API key'],
  [
    'a rate limit',
    () => providers.answerNext(/groq/, () => refusal(429, 'Slow down')),
    'PROVIDER_RATE_LIMITED',
    'rate-limited',
  ],
  [
    'an empty account',
    () => providers.answerNext(/groq/, () => refusal(429, 'Check your plan and billing details')),
    'PROVIDER_OUT_OF_CREDIT',
    'no credit left',
  ],
  [
    'a cut connection',
    () => providers.answerNext(/groq/, () => 'cut'),
    'NETWORK_ERROR',
    'Connection was refused',
  ],
])('keeps the recording after %s, and says why', async (_why, spoil, code, notice) => {
  await choose('groq', 'whisper-large-v3');
  await spoil();
  const { error_code } = await failedDictation(notice);
  // Put right before the expectations, so that one which fails does not leave the wrong key to the
  // tests after it.
  await orvane.bridge.saveGroqKey(KEYS.groq);
  expect(error_code).toBe(code);
  // Takes the messages of all rows, not just the last, and what the pill shows now.
  const messages = orvane.rows<TranscriptionItem>('SELECT error_message FROM transcriptions');
  expect(JSON.stringify([messages, await pillText()])).not.toContain(WRONG_KEY);
});

it('hears a recording again from the notice that it failed, and forgets the failure', async () => {
  await choose('groq', 'whisper-large-v3');
  // The field is open before the failure, so the retry has somewhere to paste.
  const closeField = await openTextField(desktop);
  providers.answerNext(/groq/, () => refusal(429, 'Slow down'));
  const { id } = await failedDictation('rate-limited');
  const from = orvane.log.length;
  const hands = handsOn(desktop, await desktop.window('orvane-pill'));
  await hands.click((await orvane.window('pill')).getByRole('button', { name: 'Retry' }));
  await orvane.waitFor('Paste successful', from);
  expect(await closeField()).toBe(HEARD);
  await expect.poll(latest).toMatchObject({ text: HEARD, status: 'completed', has_audio: 1 });
  // The retry makes a new row, and the failed one must go.
  await expect.poll(() => orvane.rows('SELECT id FROM transcriptions WHERE id = ?', id)).toEqual([]);
});

it.each([
  ['deepgram', 'nova-3', 'saveDeepgramKey'],
  ['assemblyai', 'universal-3-5-pro', 'saveAssemblyAIKey'],
  ['openai', 'gpt-live-transcribe', 'saveOpenAIKey'],
] as const)('says at the press that %s takes no stream with a wrong key', async (provider, model, save) => {
  await orvane.bridge[save](WRONG_KEY);
  await choose(provider, model);
  // Handles stand for the cards that are there now. A locator would look again each time and also
  // find the new card.
  const earlierCards = await (await orvane.window('pill')).$$('text=rejected the API key');
  await desktop.key('F8');
  // With the old cards gone, the notice awaited next can only come from this press.
  for (const card of earlierCards) await card.waitForElementState('hidden');
  await told('rejected the API key');
});

it.each([
  ['gemini', 'gemini-3.5-transcribe', 'rejected the API key'],
  ['deepgram', 'nova-3', 'rate-limited'],
])('has %s hear a failed dictation from its row in the history', async (provider, model, reason) => {
  // The test before left a wrong key for this service.
  await orvane.bridge.saveDeepgramKey(KEYS.deepgram);
  await choose(provider, model);
  // This second start ends by itself, and the panel is then taken from the application that was
  // already running.
  await startApplication(desktop, [], providers.env).ended();
  const panel = await orvane.window('control-panel');
  const rows = panel.getByRole('listitem').filter({ hasText: reason });
  await rows.first().waitFor();
  const failed = await rows.count();
  await rows.first().getByRole('button', { name: 'More actions' }).click();
  await panel.getByRole('menuitem', { name: 'Re-transcribe' }).click();
  await panel.getByText('Transcription updated').waitFor();
  await expect.poll(() => rows.count()).toBe(failed - 1);
  // Dictations streamed earlier are stored under names such as deepgram-streaming, so the plain
  // name finds just the row that was heard again.
  const texts = () => orvane.rows('SELECT text, status FROM transcriptions WHERE provider = ?', provider);
  await expect.poll(texts).toEqual([{ text: HEARD, status: 'completed' }]);
});

it('has left no key in any window, log or file', async () => {
  const pill = await orvane.window('pill');
  // Read first, because the window is gone after the quit. The files are read after it, when the
  // application no longer writes to them.
  const storage = await pill.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]));
  await orvane.quit();
  const files = readdirSync(orvane.userData, { recursive: true, encoding: 'utf8' })
    .map((name) => join(orvane.userData, name))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
  const places = {
    storage,
    log: orvane.log,
    ...Object.fromEntries(files.map((path) => [path, readFileSync(path, 'latin1')])),
  };
  const keys = [...Object.values(KEYS), WRONG_KEY];
  const leaks = Object.entries(places).filter(([, text]) => keys.some((key) => text.includes(key)));
  // Compares the names of the places alone, so a failure says where a key was found without
  // printing the content around it.
  expect(leaks.map(([place]) => place)).toEqual([]);
});
