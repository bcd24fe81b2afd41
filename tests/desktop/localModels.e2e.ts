// Every engine here is the real one. Only the models are made.
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { SidecarPidFiles } from '../../src/service/core/processes/sidecarPidFiles.ts';
import { isProcessAlive } from '../../src/service/core/processes/sidecarReaper.ts';
import { makeWhisperModel } from '../servers/makeWhisperModel.ts';
import { makeLanguageModel } from '../servers/models/languageModel.ts';
import { writeTextModel } from '../servers/models/textModel.ts';
import { writeTransducerModel } from '../servers/models/transducerModel.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * Later tests lean on the download made here: the same id is started, put in the settings and
 * looked up for its path, so the tests must run in this order.
 */
const MODEL = 'qwen3.5-2b-q4_k_m';
/**
 * Spoken by flite and also built into the made speech model. It differs from CLEANED, so the text
 * in the field tells whether the cleanup ran or was passed over.
 */
const HEARD = 'Um so we uh meet at noon';
const CLEANED = 'We meet at noon.';
let desktop: VirtualDesktop;
let hub: ProviderServer;
let orvane: Orvane;

/**
 * A function, because desktop has no value until beforeAll has run.
 */
const inCache = (...names: string[]) => join(desktop.home, '.cache/orvane', ...names);
/**
 * Reads the pid files anew at each call, from the user data of whichever app was launched last.
 */
const servers = () => new SidecarPidFiles(orvane.userData).readAll();

/** What stands in another program's field afterwards. A notice may leave before the text comes on a busy machine. */
async function dictate(notice?: string | RegExp): Promise<string> {
  const closeField = await openTextField(desktop);
  const pill = await orvane.window('pill');
  // The wait begins before the words are spoken, so a notice that comes and goes before the paste
  // is still seen. Without a notice this is undefined, which Promise.all lets through.
  const told = notice && pill.getByText(notice).waitFor({ timeout: 120_000 });
  const said = orvane.say(join(desktop.home, 'spoken.wav'));
  // The paste is looked for from the place in the log that say gives back, so the line of an
  // earlier dictation does not count.
  await Promise.all([told, said.then((from) => orvane.waitFor('Paste successful', from))]);
  return closeField();
}

function llamaServer() {
  const server = servers().find(({ name }) => name === 'llama');
  if (!server) throw new Error('No language model runs');
  return server;
}

async function useCleanupPrompt(prompt: string): Promise<void> {
  const pill = await orvane.window('pill');
  // The page's storage outlasts the test, so a test that sets a prompt has to set it back at its
  // end.
  await pill.evaluate((text) => localStorage.setItem('customPrompt.cleanup', text), prompt);
  await orvane.choose({}); // loads the page again
}

beforeAll(async () => {
  // Neither needs the other, so they start together. The launch below needs both: the desktop to
  // run on and the hub's environment.
  [desktop, hub] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  await desktop.run('flite', ['-voice', 'rms', '-t', HEARD, '-o', join(desktop.home, 'spoken.wav')]);
  mkdirSync(inCache('whisper-models'), { recursive: true });
  writeFileSync(inCache('whisper-models/ggml-base.bin'), makeWhisperModel(HEARD));
  // Words in one group count as near in meaning: "puppy" lies by "dog" and away from "tax", which
  // is what the search for notes relies on.
  writeTextModel(inCache('embedding-models/all-MiniLM-L6-v2'), [['dog', 'puppy'], ['tax']]);
  orvane = await launchOrvane(desktop, { env: hub.env });
});
afterAll(async () => {
  // When beforeAll fails some of these are still undefined, hence the question marks. The app
  // quits first, since it uses the desktop and the hub.
  await orvane?.quit();
  await Promise.all([desktop?.stop(), hub?.stop()]);
});

it('finds a note by what it means, with a server that runs only from then on', async () => {
  expect(servers().map(({ name }) => name)).not.toContain('qdrant');
  await orvane.bridge.saveNote('Monday', 'Take the dog to the vet');
  await orvane.bridge.saveNote('Tuesday', 'Pay the tax');
  const titles = async () => (await orvane.bridge.semanticSearchNotes('puppy')).map(({ title }) => title);
  // Polled, as a note may become searchable by meaning some time after it is saved.
  await expect.poll(titles).toEqual(['Monday']);
  // The plain search finds nothing for the same word, which shows that the match above came from
  // meaning and not from letters.
  expect(await orvane.bridge.searchNotes('puppy')).toEqual([]);
});

it("downloads a language model from its publisher's hub, which sends it on to another host", async () => {
  const elsewhere = 'https://cdn-lfs.hf.co/model';
  // Both answers are set before the download starts: the first request is sent on to the other
  // host, and the request that follows there gets the model's bytes.
  hub.answerNext(/^https:\/\/huggingface\.co\/.*\/resolve\/main\/.*\.gguf$/, () =>
    Response.redirect(elsewhere),
  );
  hub.answerNext(/cdn-lfs/, () => new Response(new Uint8Array(makeLanguageModel(CLEANED, 16_384))));
  expect(await orvane.bridge.checkLocalReasoningAvailable()).toBe(false);
  expect(await orvane.bridge.modelDownload(MODEL)).toMatchObject({ success: true });
  expect(await orvane.bridge.checkLocalReasoningAvailable()).toBe(true);
});

it('leaves no server behind, and cleans a dictation with that model after the next start', async () => {
  await orvane.bridge.llamaServerStart(MODEL);
  // Taken before the quit, because the pids are needed afterwards to ask whether those processes
  // still live. That qdrant is among them depends on the notes saved in the first test.
  const running = servers();
  expect(running.map(({ name }) => name)).toEqual(expect.arrayContaining(['llama', 'qdrant']));
  await orvane.quit();
  expect(running.filter(({ pid }) => isProcessAlive(pid))).toEqual([]);

  const settings = { cleanupMode: 'local', cleanupProvider: 'qwen', cleanupModel: MODEL } as const;
  orvane = await launchOrvane(desktop, { settings });
  expect(await dictate()).toBe(CLEANED);
  // The row holds both texts, the cleaned and the heard. It is polled, as it may be written after
  // the paste.
  await expect
    .poll(() => orvane.rows('SELECT text, raw_text FROM transcriptions'))
    .toEqual([{ text: CLEANED, raw_text: HEARD }]);
});

it('has that model loaded before the first dictation from then on', async () => {
  await orvane.quit();
  // No settings are given here, so the model must come from what the launch before has stored.
  // This app also serves the next three tests.
  orvane = await launchOrvane(desktop, { env: { ORVANE_LOG_LEVEL: 'debug' } });
  await orvane.waitFor('llama-server pre-warmed');
});

it('pastes the spoken words when the model dies over them, and starts it again for the next', async () => {
  // A server that is frozen for long is replaced, and on a busy machine the local speech model takes long
  await orvane.choose({
    transcriptionMode: 'self-hosted',
    useLocalWhisper: false,
    remoteTranscriptionUrl: `${hub.localUrl}/v1`,
  });
  const from = orvane.log.length;
  // Read before the dictation, as a server that is started in its place has another pid.
  const { pid } = llamaServer();
  hub.answerNext(/transcriptions/, () => {
    // Frozen before the transcript is handed over, so the model cannot answer the cleanup request
    // before it is killed.
    process.kill(pid, 'SIGSTOP');
    return Response.json({ text: HEARD });
  });
  // Not awaited yet, because the kill has to fall in the middle of this dictation.
  const pasted = dictate('The local model stopped before it had answered');
  // A stopped process can still be killed. The kill stands in finally so that no frozen server
  // stays behind if the request never shows in the log.
  await orvane.waitFor('INFERENCE_SENDING_REQUEST', from).finally(() => process.kill(pid, 'SIGKILL'));
  expect(await pasted).toBe(HEARD);
  await orvane.choose({ transcriptionMode: 'local', useLocalWhisper: true });
  expect(await dictate()).toBe(CLEANED);
});

it('pastes the spoken words when they and the prompt do not fit the model', async () => {
  // 17 characters repeated 2000 times make a prompt of 34,000 characters, before the spoken words
  // are added.
  await useCleanupPrompt('Keep every word. '.repeat(2000));
  expect(await dictate(/This is too long for Qwen.* needs about \d+ tokens/)).toBe(HEARD);
  await useCleanupPrompt('');
});

it('pastes the spoken words when the model cannot be loaded', async () => {
  const { path } = (await orvane.bridge.modelGetAll()).find(({ id }) => id === MODEL) ?? {};
  // First, as the page that was loaded again may start the model once more, and beside the file that is in use
  writeFileSync(`${path}.new`, Buffer.alloc(2_000_000));
  // A rename puts the new file in place in one step, while a server that has the old one open
  // keeps its contents.
  renameSync(`${path}.new`, String(path));
  // Once stopped, the server has to load the file again, and two million zero bytes are no model.
  await orvane.bridge.llamaServerStop();
  expect(await dictate('couldn’t be started on this computer')).toBe(HEARD);
});

it.each([
  ['parakeet-tdt-0.6b-v3', 'offline'],
  ['nemotron-speech-streaming-en-0.6b', 'online'],
] as const)('pastes what %s hears', async (parakeetModel, runtime) => {
  await orvane.quit();
  writeTransducerModel(inCache('parakeet-models', parakeetModel), 'Good morning everybody', runtime);
  // With the cleanup off, the field shows the recogniser's own text. The pattern below fixes how
  // it begins and leaves open what follows.
  const settings = { localTranscriptionProvider: 'nvidia', parakeetModel, useCleanupModel: false } as const;
  orvane = await launchOrvane(desktop, { settings });
  expect(await dictate()).toMatch(/^Good morning everybody/);
});
