import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { stringify } from 'csv-stringify/sync';
import { parseSync } from 'subtitle';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { makeLibrary } from '../../src/service/io/testing/madeLibrary.ts';
import { attempt } from '../../src/shared/attempt.ts';
import type { Bridge } from '../../src/shared/bridge/index.ts';
import { playableUrl } from '../../src/shared/meetings/mediaAddress.ts';
import { HUMAN_SPEECH, uploadOf } from '../data/uploads.ts';
import {
  type AudioHost,
  redirectTo,
  serveAudio,
  stallHalfWay,
  startAudioHost,
} from '../servers/audioHost.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { installVoiceModels, makeConversation } from '../servers/models/madeVoices.ts';
import { playYtDlp, VIDEOS } from '../servers/playYtDlp.ts';
import { KEYS } from '../servers/providers/accounts.ts';
import { startProviderServer } from '../servers/providers/providerServer.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { playFileDialog } from './playFileDialog.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const PATIENCE = { timeout: 60_000, interval: 20 };
const LONG = 240_000;

let desktop: VirtualDesktop;
let orvane: Orvane;
let host: AudioHost;
let dialog: ReturnType<typeof playFileDialog>;
let ytDlp: ReturnType<typeof playYtDlp>;
const at = (...path: string[]) => join(desktop.home, ...path);
const launch = (network = host.env) =>
  launchOrvane(desktop, {
    panel: true,
    env: { ...network, ORVANE_RESOURCES: at('resources'), ORVANE_CACHE_ROOT: at('models') },
  });

beforeAll(async () => {
  [desktop, host] = await Promise.all([startVirtualDesktop({ sound: true }), startAudioHost()]);
  await installSmallRecogniser(at('resources'));
  installVoiceModels(at('resources'));
  mkdirSync(at('models/whisper-models'), { recursive: true });
  writeFileSync(at('models/whisper-models/ggml-base.bin'), '');
  dialog = playFileDialog(desktop);
  ytDlp = playYtDlp(at('resources/bin'), HUMAN_SPEECH.file);
  orvane = await launch();
});
afterAll(async () => {
  await orvane?.quit();
  host?.stop();
  await desktop.stop();
});

const temporaryFiles = () =>
  readdirSync(at('tmp')).filter((name) => /^orvane-(url|process-upload|upload|meeting)/.test(name));
const noteCount = () => orvane.rows('SELECT id FROM notes').length;

/** The programs that work on a file and were started on this desktop. */
const workers = () =>
  readdirSync('/proc').flatMap((pid) => {
    const read = (file: string) => attempt(() => readFileSync(`/proc/${pid}/${file}`, 'utf8'), '');
    return (
      (read('environ').includes(desktop.home) && /ffmpeg|whisper-server|yt-dlp/.exec(read('cmdline'))?.[0]) ||
      []
    );
  });

/** Drops a file on the control panel as a file manager does. Answers the path that the page is given. */
async function drop(file: string): Promise<string> {
  const page = await orvane.window('control-panel');
  const dropped = await page.evaluateHandle(() => ({
    path: new Promise<string>((resolve) => {
      const bridge: Bridge = Reflect.get(globalThis, 'orvane');
      const take = (event: DragEvent) => {
        event.preventDefault();
        event.stopImmediatePropagation();
        if (event.type === 'drop') resolve(bridge.getPathForFile(event.dataTransfer?.files[0] ?? {}));
      };
      for (const type of ['dragover', 'drop'] as const)
        globalThis.addEventListener(type, take, { capture: true });
    }),
  }));
  const input = await page.context().newCDPSession(page);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await input.send('Input.dispatchDragEvent', {
      type,
      x: 400,
      y: 300,
      data: { items: [], files: [file], dragOperationsMask: 1 },
    });
  }
  return dropped.evaluate(({ path }) => path);
}

/** Plays a note's first second, and answers how long its audio is. */
async function play(noteId: number): Promise<number> {
  await expect
    .poll(async () => (await orvane.bridge.getMeetingPlayback(noteId)).status, PATIENCE)
    .toBe('ready');
  const playback = await orvane.bridge.getMeetingPlayback(noteId);
  const url = playableUrl((playback.status === 'ready' && playback.sessions[0]?.url) || '');
  return (await orvane.window('pill')).evaluate(async (address) => {
    const audio = new globalThis.Audio(address);
    await audio.play();
    while (audio.currentTime < 1)
      await new Promise((resolve) => audio.addEventListener('timeupdate', resolve));
    audio.pause();
    return audio.duration;
  }, url);
}

it(
  'makes a note of dropped speech, plays it and writes its four exports',
  async () => {
    const { bridge } = orvane;
    expect((await bridge.processUpload(uploadOf(HUMAN_SPEECH.file))).error).toBe('File path not allowed');
    const result = await bridge.processUpload({
      ...uploadOf(await drop(HUMAN_SPEECH.file)),
      sourceName: 'Chapter 1.wav',
    });
    expect(result).toMatchObject({
      success: true,
      text: expect.stringContaining(HUMAN_SPEECH.words),
      note: { title: 'Chapter 1' },
    });
    const { note: { id } = { id: 0 }, durationSeconds = 0, text = '' } = result;
    expect(await play(id)).toBeCloseTo(durationSeconds, 0);

    const exported = async (format: 'txt' | 'srt' | 'json' | 'md') => {
      dialog.choose(at(`talk.${format}`));
      expect(await bridge.exportTranscript(id, format)).toEqual({ success: true });
      expect(dialog.asked()).toContain(`--filename=${at(`Chapter 1.${format}`)}`);
      return readFileSync(at(`talk.${format}`), 'utf8');
    };
    expect(await exported('txt')).toContain(`:\n${text}\n`);
    expect(await exported('md')).toContain(`\`00:00:00\`\n${text}\n`);
    expect(JSON.parse(await exported('json')).segments).toMatchObject([{ text }]);
    expect(parseSync(await exported('srt'))).toMatchObject([
      { data: { text, end: expect.closeTo(durationSeconds * 1000, -3.5) } },
    ]);
    dialog.choose();
    expect([await bridge.exportTranscript(id, 'srt'), temporaryFiles()]).toEqual([{ success: false }, []]);
  },
  LONG,
);

it(
  'makes a note with two speakers of an address, and one of a video',
  async () => {
    const { bridge } = orvane;
    const { pcm } = makeConversation([
      ['low', 'we will open the window and read the first page of the book before we go out into the garden'],
      [
        'high',
        'please send the meeting notes to the whole team tomorrow morning and tell them about the new plan',
      ],
    ]);
    writeFileSync(at('talk.pcm'), pcm);
    await desktop.run('ffmpeg', ['-f', 's16le', '-ar', '24000', '-i', at('talk.pcm'), at('talk.mp3')]);
    host.paths
      .set('/latest', redirectTo('/shows/Two_voices.mp3'))
      .set('/shows/Two_voices.mp3', serveAudio(readFileSync(at('talk.mp3'))));

    const notes = [];
    for (const address of [`${host.url}/latest`, `https://youtu.be/${VIDEOS.talk}`]) {
      const download = await bridge.downloadUrlAudio(address);
      if (!download.success) throw new Error(download.error);
      const options = { sourceName: download.title, preserveTitle: true, diarization: { enabled: true } };
      const { note } = await bridge.processUpload({ ...uploadOf(download.tempPath), ...options });
      await bridge.deleteTempFile(download.tempPath);
      notes.push(note);
    }
    expect(notes).toMatchObject([
      { title: 'Two voices' },
      { title: 'A talk', transcript: expect.stringContaining(HUMAN_SPEECH.words) },
    ]);
    expect(JSON.parse(notes[0]?.transcript ?? '')).toMatchObject([
      { speaker: 'speaker_0', text: expect.stringContaining('the window') },
      { speaker: 'speaker_1', text: expect.stringContaining('tomorrow') },
    ]);
    expect([await play(notes[0]?.id ?? 0), temporaryFiles()]).toEqual([
      expect.closeTo(pcm.length / 48_000, 0),
      [],
    ]);
  },
  LONG,
);

it('refuses addresses of this machine and a file that is no audio', async () => {
  const { bridge } = orvane;
  const [notes, requests] = [noteCount(), host.requests.length];
  host.paths.set('/inward', redirectTo(`https://localhost:${host.port}/shows/Two_voices.mp3`));
  for (const address of [
    `https://127.0.0.1:${host.port}/`,
    `https://localhost:${host.port}/`,
    'https://192.168.0.1/a.mp3',
    `${host.url}/inward`,
  ]) {
    expect(await bridge.downloadUrlAudio(address), address).toMatchObject({ code: 'SSRF_BLOCKED' });
  }
  writeFileSync(at('letter.MP3'), 'Dear reader');
  dialog.choose(at('letter.MP3'));
  const { filePath = '' } = await bridge.selectAudioFile();
  expect(await bridge.processUpload(uploadOf(filePath))).toEqual({
    success: false,
    error: 'Unable to decode uploaded audio',
  });
  expect([host.requests.slice(requests), noteCount(), temporaryFiles()]).toEqual([
    ['GET /inward'],
    notes,
    [],
  ]);
});

it(
  'leaves no file and no process of what is cancelled, or cut off by a quit',
  async () => {
    const { bridge } = orvane;
    const [notes, long] = [noteCount(), at('tmp/long.wav')];
    await desktop.run('ffmpeg', ['-stream_loop', '100', '-i', HUMAN_SPEECH.file, long]);
    host.paths.set('/stall.mp3', stallHalfWay);
    async function begin(until: string) {
      const answers = [
        bridge.downloadUrlAudio(`${host.url}/stall.mp3`),
        bridge.downloadUrlAudio(`https://youtu.be/${VIDEOS.endless}`),
      ].map((answer) => answer.catch(() => 'cut off'));
      await expect.poll(() => [ytDlp.isChildRunning(), temporaryFiles().length], PATIENCE).toEqual([true, 2]);
      const upload = bridge.processUpload({ ...uploadOf(long), requestId: 'long' }).catch(() => 'cut off');
      await expect.poll(workers, PATIENCE).toContain(until);
      return [upload, ...answers];
    }
    const remains = () => [temporaryFiles(), workers(), ytDlp.isChildRunning(), noteCount()];

    for (const stage of ['ffmpeg', 'whisper-server']) {
      const answers = await begin(stage);
      await Promise.all([bridge.cancelUploadTranscription('long'), bridge.cancelUrlDownload()]);
      expect(await Promise.all(answers)).toMatchObject(
        ['UPLOAD', 'DOWNLOAD', 'DOWNLOAD'].map((what) => ({ code: `${what}_CANCELLED` })),
      );
      await expect.poll(remains).toEqual([[], [], false, notes]);
    }
    await begin('whisper-server');
    await orvane.quit();
    await expect.poll(remains).toEqual([[], [], false, notes]);
    orvane = await launch();
  },
  LONG,
);

it('imports an exported CSV from the settings, and nothing the second time', async () => {
  const rows = ['Kick-off', 'Review'].map((title) => ({
    document_id: title,
    document_title: title,
    summary: 'What was said',
  }));
  writeFileSync(at('export.csv'), stringify(rows, { header: true }));
  dialog.choose(at('export.csv'));
  const page = await orvane.window('control-panel');
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.locator('[data-section-id=notes]').click();
  await page.locator('#granola').getByRole('button').click();
  await page.getByRole('button', { name: 'Import 2 notes' }).click();
  await page.getByText('Imported 2 notes').waitFor();
  expect(await orvane.bridge.granolaImportPickAndPreview()).toMatchObject({ newCount: 0, duplicateCount: 2 });
  expect(await orvane.bridge.granolaImportRun()).toMatchObject({ imported: 0, skipped: 2 });
});

it(
  'finishes the import of a library that a crash cut short, without a double or a gap',
  async () => {
    const library = makeLibrary(at('Library/Application Support/MacWhisper'));
    for (let day = 1; day <= 9; day++)
      library.meeting(day, `2026-03-0${day} 10:00:00`, { session: { aiTitle: `Day ${day}` } });
    const source = () =>
      readdirSync(library.paths.externalMedia).map((name) =>
        readFileSync(join(library.paths.externalMedia, name), 'base64'),
      );
    const before = [source(), readFileSync(library.paths.db, 'base64')];
    const imported = () =>
      orvane.rows<{ id: number; title: string }>(
        "SELECT id, title FROM notes WHERE source_file LIKE 'macwhisper:%'",
      );

    void orvane.bridge.macWhisperImport().catch(() => undefined);
    await expect.poll(() => imported().length, PATIENCE).toBeGreaterThan(1);
    orvane.process.kill('SIGKILL');
    await orvane.ended();
    orvane = await launch();
    expect(await orvane.bridge.macWhisperImport()).toMatchObject({ success: true, failed: [] });
    expect(await orvane.bridge.macWhisperImport()).toMatchObject({ total: 0 });
    expect(imported().map(({ title }) => title)).toEqual(
      Array.from({ length: 9 }, (_, index) => `Day ${index + 1}`),
    );
    for (const { id } of imported())
      expect((await orvane.bridge.getMeetingPipelineInfo(id))?.trackKinds).toHaveLength(2);
    expect([source(), readFileSync(library.paths.db, 'base64')]).toEqual(before);
  },
  LONG,
);

it(
  'transcribes a picked file without making a note, and lets OpenAI tell its speakers apart',
  async () => {
    const providers = await startProviderServer();
    onTestFinished(() => providers.stop());
    await orvane.quit();
    orvane = await launch(providers.env);
    const { bridge } = orvane;
    dialog.choose(HUMAN_SPEECH.file);
    const { filePaths: [file = ''] = [] } = await bridge.selectAudioFile({ multiple: true });
    expect(await bridge.getFileSize(file)).toBe(readFileSync(file).length);
    expect((await bridge.transcribeAudioFile(file, { provider: 'whisper', model: 'base' })).text).toContain(
      HUMAN_SPEECH.words,
    );

    await bridge.saveOpenAIKey(KEYS.openai);
    const upload = uploadOf(file);
    const cloud = {
      useLocalWhisper: false,
      cloudTranscriptionProvider: 'openai',
      cloudTranscriptionModel: 'gpt-4o-mini-transcribe',
    };
    const { note } = await bridge.processUpload({
      ...upload,
      diarization: { enabled: true },
      transcription: { ...upload.transcription, ...cloud },
    });
    expect(JSON.parse(note?.transcript ?? '')).toMatchObject([
      { text: providers.world.heard, speaker: 'speaker_0' },
    ]);
  },
  LONG,
);
