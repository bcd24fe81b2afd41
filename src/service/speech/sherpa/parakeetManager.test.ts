/*
 * Tests the sherpa manager together with its window channels, from cutting and transcribing a
 * recording to starting the server and installing models. Most tests call the channels as a window
 * would; some go to the manager for what no channel offers, such as streams and cancelling an
 * upload. A fresh manager and hub are made before each test through workWith, which a test may
 * call again to use other needs. Downloads come from a local host or from a fetch made for the
 * test.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { startModelHost } from '../../../../tests/servers/modelHost.ts';
import { parakeetModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { LocalModelDownloadStatus } from '../../../shared/speech/localModelDownloadStatus.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { buildWav } from '../../../window/recording/audio/wavBuilder.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { COHERE, installTestModel, OFFLINE, ONLINE, sherpaTestBed } from '../testing/sherpaTestBed.ts';
import { clip as silence } from '../testing/whisperTestBed.ts';
import { installModel } from './installModel.ts';
import { registerParakeetChannels } from './parakeetChannels.ts';
import { ParakeetManager } from './parakeetManager.ts';

const bed = sherpaTestBed();
let manager: ParakeetManager;
let channels: ReturnType<typeof fakeHub>;
let tracked: string[];
let saved: object[];

/**
 * Replaces the manager, the hub and both records together, so that nothing from an earlier manager
 * shows up in the checks. The channels hold on to the manager they were registered with, so
 * replacing the manager alone would not reach them.
 */
function workWith(made: ParakeetManager): void {
  manager = made;
  channels = fakeHub();
  tracked = [];
  saved = [];
  registerParakeetChannels(channels.hub, {
    logger: bed.needs.logger,
    parakeet: manager,
    downloads: new LocalModelDownloadStatus(),
    environment: { syncStartupEnv: (choice) => saved.push(choice) },
    // A panel that has finished loading, the one property given here, so that progress events can
    // be pushed to it.
    controlPanel: () => ({ loading: false }) as ShellWindow,
    trackTelemetry: (_event, { model_id }) => tracked.push(model_id),
  });
}
beforeEach(() => workWith(new ParakeetManager(bed.needs)));
// Reads the variable when the test is over, so it stops the manager that the test ended with.
afterEach(() => manager.stopServer());

/** A hum, loud enough to be taken for speech. */
function hum(seconds: number, rate = 16_000): Uint8Array {
  // A sine wave of about 255 Hz at 16,000 samples a second, with peaks of 3000 out of 32,767. For
  // 30.5 seconds that makes 488,000 samples.
  const samples = Int16Array.from({ length: seconds * rate }, (_, index) => 3000 * Math.sin(index / 10));
  return buildWav([samples], rate);
}
/**
 * The audio is unknown, as it is for a channel that can't rely on what a window sends.
 */
const transcribe = (audio: unknown, options: object = {}) =>
  channels.call('transcribeLocalParakeet', audio, options);
const nothingHeard = { success: false, code: 'NO_SPEECH_DETECTED', message: 'No audio detected' };

describe('a recording', () => {
  // The recogniser of the test bed answers cpu for each clip it gets, so the number of words is
  // the number of segments. The same 30.5 seconds make three for the first model, two for the
  // Cohere one and a single clip for the streaming one, while 15 seconds still fit into one.
  test.each<[name: string, audio: Uint8Array, model: string, text: string]>([
    ['of one segment', hum(15), OFFLINE, 'cpu'],
    ['of three segments', hum(30.5), OFFLINE, 'cpu cpu cpu'],
    ['of two long segments', hum(30.5), COHERE, 'cpu cpu'],
    ['for a streaming model', hum(30.5), ONLINE, 'cpu'],
    ['at another rate', hum(1, 44_100), OFFLINE, 'cpu'],
  ])('%s becomes one text', async (_name, audio, model, text) => {
    installTestModel(model);
    expect(await transcribe(audio, { model })).toEqual({ success: true, text });
  });

  test('is cut between two sentences and not in a word', async () => {
    installTestModel(OFFLINE);
    const sent = vi.spyOn(manager.serverManager.wsServer, 'transcribe');
    const audio = hum(20);
    // Counts back from the end, so the header of the WAV file doesn't matter. A second is 16,000
    // samples of two bytes, or 32,000 bytes; second 13 of 20 lies 224,000 bytes before the end.
    const byteAt = (seconds: number) => audio.length - (20 - seconds) * 32_000;
    // Two pauses are cut into the hum, one of 0.1 seconds and a later one of 0.3.
    for (const [from = 0, to = 0] of [
      [11, 11.1],
      [13, 13.3],
    ])
      audio.fill(0, byteAt(from), byteAt(to));
    await transcribe(audio);
    // The cut falls in the middle of the longer pause: 13 plus half of 0.3 is 13.15, which leaves
    // 6.85 of the 20 seconds.
    expect(sent.mock.calls.map(([, samples]) => samples.length / 16_000)).toEqual([13.15, 6.85]);
  });

  test('without a sound is never sent', async () => {
    installTestModel(OFFLINE);
    const sent = vi.spyOn(manager.serverManager.wsServer, 'transcribe');
    expect(await transcribe(silence)).toEqual(nothingHeard);
    // The answer alone would not show this, since a server that hears nothing leads to the same
    // one.
    expect(sent).not.toHaveBeenCalled();
  });

  test('in which nothing is recognised is tried again, and a long one counts as cut off', async () => {
    installTestModel(OFFLINE);
    // Has the recogniser answer an empty text, though the hum is loud enough to be sent.
    vi.stubEnv('SMALL_RECOGNISER_ANSWER', '');
    const sent = vi.spyOn(manager.serverManager.wsServer, 'transcribe');
    expect(await transcribe(hum(1))).toEqual(nothingHeard);
    // One clip is sent twice: the first try and one more after the empty answer.
    expect(sent).toHaveBeenCalledTimes(2);
    // At 16 seconds the recording no longer fits into one segment. So much sound without any text
    // is taken for a broken answer, not for silence.
    expect(await transcribe(hum(16))).toMatchObject({ success: false, error: 'invalid_response' });
    // Just the next call gets a text and the later ones stay empty, so what was heard is kept but
    // marked as truncated.
    sent.mockResolvedValueOnce({ text: 'Half', elapsed: 1 });
    expect(await transcribe(hum(16))).toEqual({ success: true, text: 'Half', warning: 'truncated' });
  });

  test.each([
    ['../..', 'Parakeet model "../.." not downloaded. Please download it from Settings.'],
    [ONLINE, `Parakeet model "${ONLINE}" not downloaded. Please download it from Settings.`],
  ])('for the model %s is refused', async (model, message) => {
    // Puts model files where this name leads to, outside the models folder. The refusal must then
    // come from the name and not from missing files.
    installTestModel('../..');
    expect(await transcribe(hum(1), { model })).toEqual({
      success: false,
      error: 'model_not_found',
      message,
      messageKey: 'hooks.audioRecording.reasons.modelMissing',
      messageParams: { name: 'Parakeet', model },
    });
  });

  test('whose upload is cancelled stops at once', async () => {
    installTestModel(OFFLINE);
    // With the server already running, the upload can go straight to its segments.
    await manager.startServer(OFFLINE);
    const sent = vi.spyOn(manager.serverManager.wsServer, 'transcribe');
    const cancelling = new AbortController();
    // Cancels from within the first segment's answer, which fixes the moment without timers.
    sent.mockImplementationOnce(async () => {
      cancelling.abort();
      return { text: 'first', elapsed: 1 };
    });
    const upload = manager.transcribeLocalParakeet(hum(300), { signal: cancelling.signal });
    await expect(upload).rejects.toMatchObject({ name: 'AbortError' });
    // At up to 15 seconds each, 300 seconds would take about twenty calls. A few are allowed,
    // because some may be under way when the signal comes.
    expect(sent.mock.calls.length).toBeLessThan(5);
  });
});

describe('a server asked for by a window', () => {
  test('is the next start-up choice once it runs', async () => {
    // The start channel reads the language from this variable. It has to match the language of the
    // dictation below, or the server would be started again.
    vi.stubEnv('DICTATION_LANGUAGE', 'de');
    expect(await channels.call('parakeetServerStart', COHERE)).toEqual({
      success: false,
      reason: `Model "${COHERE}" not downloaded`,
    });
    // The start failed, so there must be no start-up choice yet.
    expect(saved).toEqual([]);
    installTestModel(COHERE);
    expect(await channels.call('parakeetServerStart', COHERE)).toMatchObject({ success: true });
    // The next dictation finds the server as it needs it.
    await transcribe(hum(1), { model: COHERE, language: 'de' });
    // Still a single launch after the dictation, so the server started by the window was used
    // again.
    expect(bed.launched).toHaveLength(1);
    await channels.call('parakeetServerStop');
    // The whole history of choices: one after the successful start and the clearing after the
    // stop, with nothing from the refused start.
    expect(saved).toEqual([
      { LOCAL_TRANSCRIPTION_PROVIDER: 'cohere', PARAKEET_MODEL: COHERE },
      { LOCAL_TRANSCRIPTION_PROVIDER: null, PARAKEET_MODEL: null },
    ]);
    expect(channels.call('parakeetServerStatus')).toMatchObject({ running: false, modelName: null });
  });

  test('is ready before the first dictation, and stays while somebody uses it', async () => {
    installTestModel(ONLINE);
    const settings = { localTranscriptionProvider: 'nvidia', parakeetModel: ONLINE, language: undefined };
    // Another provider is chosen here, so no server may start although a sherpa model is named.
    await manager.initializeAtStartup({ ...settings, localTranscriptionProvider: 'whisper' });
    expect(manager.getServerStatus().running).toBe(false);
    await manager.initializeAtStartup(settings);
    expect(manager.getServerStatus().running).toBe(true);
    // An open stream counts as use, even before it has been sent any sound.
    const stream = await manager.createOnlineStream(ONLINE);
    await manager.stopServerUnlessInUse();
    expect(manager.getServerStatus().running).toBe(true);
    stream.abort();
    // The server is in use until the stream has ended, so the test waits for that before it asks
    // again.
    await stream.ended;
    await manager.stopServerUnlessInUse();
    expect(manager.getServerStatus().running).toBe(false);
  });
});

test('a Mac that is too old says so to every wish', async () => {
  // Just below 15.5, the first version that is accepted.
  const system = { platform: 'darwin', version: '15.4' } as const;
  workWith(new ParakeetManager({ ...bed.needs, system }));
  installTestModel(OFFLINE);
  // The calls report the same code and message under different names: a transcription has the code
  // in error, a start has the message in reason, and a download has it in error beside the code.
  const [code, message] = ['PARAKEET_UNSUPPORTED_OS', expect.stringContaining('requires macOS 15.5')];
  expect(await transcribe(hum(1))).toEqual({ success: false, error: code, message });
  expect(await channels.call('parakeetServerStart', OFFLINE)).toEqual({
    success: false,
    code,
    reason: message,
  });
  expect(await channels.call('downloadParakeetModel', ONLINE)).toMatchObject({ code, error: message });
  // There is no channel in between to turn the error into an answer, so this one rejects.
  await expect(manager.createOnlineStream(ONLINE)).rejects.toMatchObject({ code });
  // The program is there but can't run on this system, hence installed without working.
  expect(manager.checkInstallation()).toMatchObject({ installed: true, working: false, supported: false });
});

describe('a model', () => {
  // A push is a pair of channel and event, of which just the event is compared.
  const told = () => channels.pushed.map(([, event]) => event);
  const folder = () => manager.models.getModelsDir();

  // Starts a local host with model archives and a manager whose model rows come from it. The host
  // is closed when the test ends, and an own fetch can be handed in to change how its answers
  // look.
  async function startHost(more: { fetch?: typeof fetch } = {}) {
    const host = await startModelHost();
    onTestFinished(() => void host.server.close());
    vi.stubEnv('ORVANE_DOWNLOAD_URL', host.address);
    const parakeetRows = host.parakeetRows();
    workWith(new ParakeetManager({ ...bed.needs, parakeetRows, ...more }));
    return host;
  }

  // Each row turns the archive's true digest into the one that the release will report, and names
  // the expected error. Undefined as the error means that the installation succeeds.
  test.each([
    [
      'is refused without a digest in its release',
      () => undefined,
      'The release reported no digest for model',
    ],
    [
      'is refused with another digest',
      () => `sha256:${'0'.repeat(64)}`,
      expect.stringContaining('integrity'),
    ],
    ['is checked by its release', (sha256?: string) => `sha256:${sha256}`, undefined],
  ])('that pins no digest comes from its publisher, and %s', async (_, digestOf, error) => {
    const host = await startHost();
    const { downloadUrl, releaseUrl, extractDir } = parakeetModels[ONLINE] ?? {};
    const name = `${extractDir}.tar.bz2`;
    // The archive is borrowed from the local host, so that it can be unpacked for real when its
    // digest is right.
    const [, content = new Uint8Array()] = [...host.files].find(([path]) => path.endsWith(name)) ?? [];
    const digest = digestOf(createHash('sha256').update(content).digest('hex'));
    // Answers just two requests, the release's list of assets and the archive itself. Anything
    // else fails, so a download from another place would show.
    const publisher: typeof fetch = async (url) => {
      if (url === releaseUrl) return Response.json({ assets: [{ name, digest }] });
      return url === downloadUrl ? new Response(Buffer.from(content)) : Response.error();
    };
    // Replaces the manager made by startHost, this time without the host's rows, so that the
    // model's own registry entry applies.
    workWith(new ParakeetManager({ ...bed.needs, fetch: publisher }));
    // Object() lets the error be read from an answer of unknown type; after a success it is
    // undefined.
    expect(Object(await channels.call('downloadParakeetModel', ONLINE)).error).toEqual(error);
    expect(manager.models.isModelDownloaded(ONLINE)).toBe(!error);
  });

  test('is downloaded, unpacked and made ready', async () => {
    await startHost();
    const path = join(folder(), OFFLINE);
    expect(await channels.call('downloadParakeetModel', OFFLINE)).toMatchObject({ success: true, path });
    // The number of progress events depends on how the data arrives, so just the last three are
    // compared.
    expect(told().slice(-3)).toMatchObject([
      { type: 'progress', percentage: 100 },
      { type: 'installing', percentage: 100 },
      { type: 'complete', percentage: 100 },
    ]);
    // The model's folder stands alone, so neither the archive nor the staging folder was left
    // behind.
    expect(readdirSync(folder())).toEqual([OFFLINE]);
    expect(tracked).toEqual([OFFLINE]);
    // The server is made ready after the download has been answered, so the test has to wait for
    // it.
    await vi.waitFor(() =>
      expect(manager.getServerStatus()).toMatchObject({ running: true, modelName: OFFLINE }),
    );

    channels.pushed.length = 0;
    await channels.call('downloadParakeetModel', OFFLINE);
    // The model is already there, so the second request reports its completion without any
    // progress.
    expect(told()).toEqual([expect.objectContaining({ type: 'complete' })]);
  });

  test('is complete by its digest where the host tells no size', async () => {
    const withoutSize = async (...request: Parameters<typeof fetch>) =>
      new Response((await fetch(...request)).body);
    await startHost({ fetch: withoutSize });
    expect(await channels.call('downloadParakeetModel', ONLINE)).toMatchObject({ success: true });
  });

  test('cannot be cancelled any more while it is unpacked', async () => {
    await startHost();
    const answers: object[] = [];
    // Goes to the model store directly, because its callback runs at the very moment when the
    // unpacking begins.
    await manager.models.downloadModel(ONLINE, ({ type }) => {
      if (type === 'installing') answers.push(manager.models.cancelDownload());
    });
    expect(answers).toMatchObject([{ success: false, code: 'INSTALLATION_IN_PROGRESS' }]);
    expect(manager.models.isModelDownloaded(ONLINE)).toBe(true);
  });

  test('whose archive was left behind is not downloaded again', async () => {
    const { files } = await startHost();
    await channels.call('downloadParakeetModel', ONLINE);
    const archive = join(folder(), `${ONLINE}.tar.bz2`);
    const [, content = ''] =
      [...files].find(([path]) => path.includes(`${parakeetModels[ONLINE]?.extractDir}`)) ?? [];
    // Together with the next line this rebuilds the state after a finished download that was never
    // unpacked: the archive is there and the model's folder is not.
    writeFileSync(archive, content);
    rmSync(join(folder(), ONLINE), { recursive: true });
    // From here on the host can't be reached, so a success proves that the archive on disk was
    // used.
    vi.stubEnv('ORVANE_DOWNLOAD_URL', 'http://127.0.0.1:9');
    expect(await channels.call('downloadParakeetModel', ONLINE)).toMatchObject({ success: true });
    expect(existsSync(archive)).toBe(false);
  });

  test('is found under another name in its archive, and an incomplete one replaces nothing', async () => {
    const archive = join(bed.userData, 'model.tar.bz2');
    // Packs a folder from the models folder and installs it as the offline model. The expected
    // name stays the same at each call, so the packed folder's name decides which way
    // findModelFolder goes.
    const pack = (name: string) => {
      execFileSync('tar', ['-cjf', archive, '-C', join(bed.userData, 'cache/parakeet-models'), name]);
      const { logger } = bed.needs;
      return installModel({
        model: OFFLINE,
        archive,
        modelsFolder: folder(),
        extractDir: 'expected',
        logger,
      });
    };
    installTestModel('other-name');
    // The name does not match, but the folder has every required file and is found by that.
    await pack('other-name');
    expect(manager.models.isModelDownloaded(OFFLINE)).toBe(true);

    // An empty folder under the expected name is taken at once, so the check in unpack has to
    // catch the missing files.
    mkdirSync(join(folder(), 'expected'));
    await expect(pack('expected')).rejects.toMatchObject({
      code: 'EXTRACTION_FAILED',
      message: expect.stringContaining('is missing required files: encoder.int8.onnx, decoder.int8.onnx'),
    });
    // The model from the first call is still whole, because the old folder is removed only after
    // the new one has passed its check.
    expect(manager.models.isModelDownloaded(OFFLINE)).toBe(true);
    expect(existsSync(archive)).toBe(false);
    // No staging folder remains, even after two failed attempts.
    expect(readdirSync(folder()).sort()).toEqual(['expected', 'other-name', OFFLINE].sort());
  });

  test('on disk is listed with its weight, and deleted', async () => {
    installTestModel(COHERE);
    // A model that the registry doesn't know. The diagnostics name it, while the list of models
    // does not.
    installTestModel('own');
    // Three times 1,048,576 bytes give the 3 MB expected below, so the other files of the test
    // model must weigh next to nothing.
    writeFileSync(join(folder(), COHERE, 'encoder.int8.onnx.data'), Buffer.alloc(3 * 1_048_576));
    // A lone archive is no model: it must not appear among the models and has to outlast the
    // deletion of them all.
    writeFileSync(join(folder(), 'x.tar.bz2'), '');
    const { models } = await manager.models.listModels();
    expect(models.filter(({ downloaded }) => downloaded)).toMatchObject([{ model: COHERE, size_mb: 3 }]);
    expect((await manager.getDiagnostics()).models.sort()).toEqual([COHERE, 'own']);
    expect(await channels.call('deleteParakeetModel', COHERE)).toMatchObject({ deleted: true, freed_mb: 3 });
    expect(await channels.call('deleteParakeetModel', COHERE)).toMatchObject({ error: 'Model not found' });
    // This name would lead out of the models folder. It is thrown as an error, whereas an absent
    // model gets an ordinary answer.
    await expect(channels.call('deleteParakeetModel', '..')).rejects.toThrow('Invalid Parakeet model: ..');
    // Counts one, as the Cohere model is already gone and just the unknown one is left.
    expect(await channels.call('deleteAllParakeetModels')).toMatchObject({ success: true, deleted_count: 1 });
    expect(readdirSync(folder())).toEqual(['x.tar.bz2']);
  });
});
