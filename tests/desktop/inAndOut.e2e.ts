/*
 * Brings audio, word lists and notes into the running application and out again, mostly through
 * its control panel and partly straight through its bridge. One desktop and one audio host serve
 * the whole run. launch replaces orvane and panel, and the helpers read those variables when they
 * are called, so they still work after a restart. A test steers the panel, then looks in the
 * database, the files and the processes for what came of it. Notes pile up from test to test: the
 * first test expects an empty home, and later ones count from what they find.
 */
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { stringify } from 'csv-stringify/sync';
import type { Page } from 'playwright-core';
import { parseSync } from 'subtitle';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { makeLibrary } from '../../src/service/io/testing/madeLibrary.ts';
import { deferred } from '../../src/shared/async/deferred.ts';
import { attempt } from '../../src/shared/attempt.ts';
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
import { dropFiles } from './dropFiles.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { playFileDialog } from './playFileDialog.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';
import { watchPlayback } from './watchPlayback.ts';

/**
 * The short interval lets a poll catch states that soon pass, such as a file being transcribed.
 */
const PATIENCE = { timeout: 120_000, interval: 50 };
vi.setConfig({ testTimeout: 300_000 });

let desktop: VirtualDesktop;
let orvane: Orvane;
let panel: Page;
let host: AudioHost;
let dialog: ReturnType<typeof playFileDialog>;
let ytDlp: ReturnType<typeof playYtDlp>;
const at = (...path: string[]) => join(desktop.home, ...path);

/**
 * The home stays the same from launch to launch, so notes and unfinished work outlive a restart.
 * Locators made before a relaunch belong to the old panel and must be made anew.
 */
async function launch(network: NodeJS.ProcessEnv = host.env): Promise<void> {
  orvane = await launchOrvane(desktop, {
    panel: true,
    env: { ...network, ORVANE_RESOURCES: at('resources'), ORVANE_CACHE_ROOT: at('models') },
    settings: {
      uploadTranscriptionMode: 'local',
      uploadUseLocalWhisper: true,
      uploadLocalTranscriptionProvider: 'whisper',
      uploadWhisperModel: 'base',
    },
    storage: { notesOnboardingComplete: 'true' },
  });
  panel = await orvane.window('control-panel');
  panel.setDefaultTimeout(PATIENCE.timeout);
}

beforeAll(async () => {
  [desktop, host] = await Promise.all([startVirtualDesktop({ sound: true }), startAudioHost()]);
  // The programs and the model file have to be in place before launch, which points the
  // application at these folders and selects the model 'base'.
  await installSmallRecogniser(at('resources'));
  installVoiceModels(at('resources'));
  mkdirSync(at('models/whisper-models'), { recursive: true });
  writeFileSync(at('models/whisper-models/ggml-base.bin'), '');
  dialog = playFileDialog(desktop);
  ytDlp = playYtDlp(at('resources/bin'), HUMAN_SPEECH.file);
  await launch();
});
afterAll(async () => {
  await orvane?.quit();
  host?.stop();
  await desktop.stop();
});

/**
 * Matches by the prefixes of the temporary files. A new kind of temporary file has to be added
 * here, or the checks for leftovers will not see it.
 */
const temporaryFiles = () =>
  readdirSync(at('tmp')).filter((name) => /^orvane-(url|process-upload|upload|meeting)/.test(name));
const noteCount = () => orvane.rows('SELECT id FROM notes').length;

/** The command lines of this desktop's programs that work on a file. The speech server stays. */
const workers = () =>
  readdirSync('/proc').flatMap((pid) => {
    // A process may end between the listing and the read, and /proc also holds entries that are no
    // process. Both read as empty text and so drop out.
    const read = (file: string) => attempt(() => readFileSync(`/proc/${pid}/${file}`, 'utf8'), '');
    const command = read('cmdline');
    // The environment of a process tells whose it is: one that does not mention this home belongs
    // to something else on the machine and is not counted.
    return /ffmpeg|sherpa-onnx-diarize|yt-dlp/.test(command) && read('environ').includes(desktop.home)
      ? command
      : [];
  });

const button = (name: string | RegExp) => panel.getByRole('button', { name, exact: true });
const see = (text: string) => panel.getByText(text).first().waitFor();
const goTo = (view: string) => panel.locator('.panel-sidebar').getByRole('button', { name: view }).click();
const dropZone = () => button(/^Drop an audio or video file/);
const addressField = () => panel.getByRole('textbox', { name: 'Paste a YouTube or audio URL' });

/**
 * The highest id is the newest note. The join leaves out a note without a folder, so such a note
 * would not be found here.
 */
const lastNote = () =>
  orvane.rows<{ title: string; folder: string; transcript: string; seconds: number }>(`
    SELECT title, name AS folder, transcript, audio_duration_seconds AS seconds
    FROM notes JOIN folders ON folders.id = folder_id ORDER BY notes.id DESC`)[0] ?? expect.fail('No note');

async function queueAddresses(...addresses: string[]): Promise<void> {
  await orvane.bridge.writeClipboard(addresses.join('\n'));
  await addressField().press('Control+v');
  await button('Add to queue').click();
}

/** Opens the note that has just been made and plays its first second. Answers how long its audio is. */
async function openAndPlay(): Promise<number> {
  // The watch is set up before the note opens, so that it is there when playing starts.
  const sound = await watchPlayback(panel);
  await button('Open Note').click();
  await panel.getByRole('tab', { name: 'Transcript' }).click();
  await button(/^Play from 00:00/)
    .first()
    .click();
  // A position past one second shows that the sound really moves on, and not just that the button
  // was pressed.
  await expect.poll(async () => (await sound()).currentTime, PATIENCE).toBeGreaterThan(1);
  return (await sound()).duration;
}

/**
 * The answer to the file dialog is laid down before the menu opens it. A missing file reads as
 * empty, and the poll ends at the first content, so use a new file name for each call: an older
 * file of that name would be taken for the result.
 */
async function exported(entry: string, file: string): Promise<string> {
  dialog.choose(at(file));
  await button('Export').click();
  await panel.getByRole('menuitem', { name: entry }).click();
  const written = () => attempt(() => readFileSync(at(file), 'utf8'), '');
  await expect.poll(written, PATIENCE).not.toBe('');
  return written();
}

it('makes a note of dropped speech, plays it and writes its four exports', async () => {
  const file = at('Chapter 1.wav');
  copyFileSync(HUMAN_SPEECH.file, file);
  // A path that the page merely names is refused. The same file is transcribed below, once it has
  // been dropped on the zone.
  expect((await orvane.bridge.processUpload(uploadOf(file))).error).toBe('File path not allowed');
  await goTo('Upload');
  await dropFiles(dropZone(), [file]);
  // The second click must not start a second transcription. The count of one note below would show
  // it.
  await button('Transcribe').dblclick();
  await see('Transcription complete');
  await see(HUMAN_SPEECH.words);
  const { seconds, transcript, ...note } = lastNote();
  expect([note, noteCount()]).toEqual([{ title: 'Chapter 1', folder: 'Personal' }, 1]);
  // Precision 0 allows a difference of less than half a second.
  expect(await openAndPlay()).toBeCloseTo(seconds, 0);

  const [{ text }] = JSON.parse(transcript);
  expect(await exported('As Plain Text (.txt)', 'talk.txt')).toContain(`[00:00:00]\n${text}\n`);
  expect(await exported('As Markdown (.md)', 'talk.md')).toContain(`\`00:00:00\`\n${text}\n`);
  expect(JSON.parse(await exported('As JSON (.json)', 'talk.json')).segments).toMatchObject([{ text }]);
  const cues = parseSync(await exported('As Subtitles (.srt)', 'talk.srt')).map(({ data }) => Object(data));
  // A cue may break its text over two lines. Only the first break is turned back into a space, so
  // a cue of three lines would fail here.
  expect(cues.map((cue) => cue.text.replace('\n', ' ')).join(' ')).toBe(text);
  // Precision -3.5 allows 10^3.5 / 2, about 1,581 milliseconds, between the end of the last cue
  // and the end of the audio.
  expect(cues.at(-1).end).toBeCloseTo(seconds * 1000, -3.5);
  // The name proposed in the dialog comes from the title of the note, not from the name chosen in
  // an earlier export.
  expect(dialog.asked()).toContain(`--filename=${at('Chapter 1.srt')}`);

  // talk.txt is a file by now, so nothing can be written beneath it and the export has to fail.
  dialog.choose(at('talk.txt', 'no folder.srt'));
  await button('Export').click();
  await panel.getByRole('menuitem', { name: 'As Subtitles (.srt)' }).click();
  await see('Export failed');
});

it('makes a note with two speakers of an address', async () => {
  const { pcm } = makeConversation([
    ['low', 'we will open the window and read the first page of the book before we go out into the garden'],
    [
      'high',
      'please send the meeting notes to the whole team tomorrow morning and tell them about the new plan',
    ],
  ]);
  writeFileSync(at('talk.pcm'), pcm);
  await desktop.run('ffmpeg', ['-f', 's16le', '-ar', '24000', '-i', at('talk.pcm'), at('talk.mp3')]);
  // The title expected below, 'Two voices', comes from the address that the redirect leads to, not
  // from '/latest'.
  host.paths
    .set('/latest', redirectTo('/shows/Two_voices.mp3'))
    .set('/shows/Two_voices.mp3', serveAudio(readFileSync(at('talk.mp3'))));

  await goTo('Upload');
  await panel.getByRole('switch', { name: 'Speaker detection' }).click();
  // The field for the number of speakers shows that the switch has taken effect before the address
  // goes in.
  await panel.getByLabel('Number of speakers').waitFor();
  await addressField().fill(`${host.url}/latest`);
  await addressField().press('Enter');
  await button('Transcribe').click();
  await see('Transcription complete');
  const { transcript, ...note } = lastNote();
  expect(note).toMatchObject({ title: 'Two voices', folder: 'Videos' });
  // toMatchObject also compares the lengths of arrays, so there must be exactly two segments, one
  // for each voice.
  expect(JSON.parse(transcript)).toMatchObject([{ speaker: 'speaker_0' }, { speaker: 'speaker_1' }]);
  // The samples are 16 bits wide at 24,000 a second, which makes 48,000 bytes a second: 480,000
  // bytes would be 10 seconds.
  expect(await openAndPlay()).toBeCloseTo(pcm.length / 48_000, 0);
  await see('Speaker 2');
  await expect.poll(temporaryFiles, PATIENCE).toEqual([]);
});

it('works through a queue while the user is elsewhere, and goes on after an address that it refuses', async () => {
  const [sound, rest] = [readFileSync(HUMAN_SPEECH.file), deferred<void>()];
  // Announces the full length but sends half, then holds the rest until the promise resolves. That
  // keeps the download at 50 percent for as long as the test needs.
  host.paths.set('/Slow_talk.wav', (_request, response) => {
    response.writeHead(200, { 'Content-Type': 'audio/wav', 'Content-Length': sound.length });
    response.write(sound.subarray(0, sound.length / 2));
    void rest.promise.then(() => response.end(sound.subarray(sound.length / 2)));
  });
  const notes = noteCount();
  await goTo('Upload');
  // Of these four, 'no address' is not taken into the queue. The private address is taken but
  // fails, and the other two become notes. Hence one link not added, '2/3 completed · 1 failed'
  // and two more notes.
  await queueAddresses(
    `${host.url}/Slow_talk.wav`,
    'https://192.168.0.1/a.mp3',
    `https://youtu.be/${VIDEOS.talk}`,
    'no address',
  );
  await see('Some links couldn’t be added (1)');
  await button('Transcribe').click();
  await panel.locator('[aria-label="Slow talk"][aria-valuenow="50"]').waitFor();

  await goTo('Dictionary');
  await see('Added by default');
  // The download is let go only now, when the upload view has been left, so the queue has to
  // finish without it.
  rest.resolve();
  await expect.poll(noteCount, PATIENCE).toBe(notes + 2);
  expect(lastNote()).toMatchObject({
    title: 'A talk',
    transcript: expect.stringContaining(HUMAN_SPEECH.words),
  });
  await goTo('Upload');
  await see('2/3 completed · 1 failed');
  await button('Clear').click();
  await expect.poll(temporaryFiles, PATIENCE).toEqual([]);
});

it('refuses addresses of this machine and a file that is no audio', async () => {
  // Both counts are taken first, so that the end of the test can tell what these attempts have
  // added.
  const [notes, requests] = [noteCount(), host.requests.length];
  host.paths.set('/inward', redirectTo(`https://localhost:${host.port}/shows/Two_voices.mp3`));
  for (const address of [
    `https://127.0.0.1:${host.port}/`,
    `https://localhost:${host.port}/`,
    `${host.url}/inward`,
  ])
    expect(await orvane.bridge.downloadUrlAudio(address), address).toMatchObject({ code: 'SSRF_BLOCKED' });

  // The name ends like that of an audio file, so the refusal has to come from the contents.
  writeFileSync(at('letter.MP3'), 'Dear reader');
  dialog.choose(at('letter.MP3'));
  await goTo('Upload');
  await dropZone().click();
  await button('Transcribe').click();
  await see('This file has no audio that Orvane can read.');
  await button('Start Over').click();
  // '/inward' is the one request that reached the host: neither the two direct addresses nor the
  // target of the redirect was ever asked for.
  expect([host.requests.slice(requests), noteCount(), temporaryFiles()]).toEqual([
    ['GET /inward'],
    notes,
    [],
  ]);
});

it('leaves no file and no process of what is cancelled, or cut off by a quit', async () => {
  const [notes, long] = [noteCount(), at('long.wav')];
  // Repeats the speech a hundred times over, which leaves time to cancel in the middle of the
  // work.
  await desktop.run('ffmpeg', ['-stream_loop', '100', '-i', HUMAN_SPEECH.file, long]);
  host.paths.set('/stall.mp3', stallHalfWay);
  const [stalling, endless] = [`${host.url}/stall.mp3`, `https://youtu.be/${VIDEOS.endless}`];
  // A meeting file is there, but none of the programs that workers looks for is running. What is
  // left to be at work is the speech server.
  const isHearing = () =>
    temporaryFiles().some((name) => name.startsWith('orvane-meeting')) && workers().length === 0;
  // Polled, because files and processes take a moment to go. The number of notes must be the one
  // from the start of the test.
  const nothingRemains = () =>
    expect
      .poll(() => [temporaryFiles(), workers(), ytDlp.isChildRunning(), noteCount()], PATIENCE)
      .toEqual([[], [], false, notes]);
  async function transcribeUntil(isUnderWay: () => unknown): Promise<void> {
    await button('Transcribe').click();
    await expect.poll(isUnderWay, PATIENCE).toBeTruthy();
  }

  await goTo('Upload');
  // The first item of each pair decides what is interrupted: a stalled download, a running yt-dlp
  // or speech recognition. The second is still waiting, and 'Cancel all' counts it as failed too.
  for (const [fill, isUnderWay] of [
    [() => queueAddresses(stalling, endless), () => temporaryFiles().length],
    [() => queueAddresses(endless, stalling), ytDlp.isChildRunning],
    [() => dropFiles(dropZone(), [long, HUMAN_SPEECH.file]), isHearing],
  ] as const) {
    await fill();
    await transcribeUntil(isUnderWay);
    await button('Cancel all').click();
    await see('0/2 completed · 2 failed');
    await nothingRemains();
    await button('Clear').click();
  }

  // A single file makes no queue, so another button cancels it.
  await dropFiles(dropZone(), [long]);
  await transcribeUntil(() => temporaryFiles().length);
  await button('Cancel transcription').click();
  await nothingRemains();

  await dropFiles(dropZone(), [long]);
  await transcribeUntil(isHearing);
  // Not awaited, because the quit below takes away whoever would answer. The catch keeps that
  // rejection from failing the run.
  void orvane.bridge.downloadUrlAudio(endless).catch(() => 'cut off');
  // The quit has to wait until yt-dlp runs, so that it cuts off a download as well as a
  // transcription.
  await expect.poll(ytDlp.isChildRunning, PATIENCE).toBe(true);
  await orvane.quit();
  await nothingRemains();
  await launch();
  // What the quit has cut off waits for another try
  await button('Show').click();
  await see('0/1 completed');
  await button('Clear').click();
});

it('takes 5,000 words from a file, draws only those in sight, and writes them out again', async () => {
  const words = Array.from({ length: 5000 }, (_, index) => `Fitting ${index + 1}`);
  writeFileSync(at('words.txt'), words.join('\n'));
  const stored = () => orvane.bridge.getDictionary();
  await goTo('Dictionary');
  await button('Import a list').click();
  dialog.choose(at('words.txt'));
  await button('Choose file').click();
  await button('Import').click();
  await expect.poll(stored, PATIENCE).toContain('Fitting 5000');
  // Counts the rows in the page: with 5,000 words stored, fewer than 60 may be drawn.
  expect(await panel.getByRole('listitem').count()).toBeLessThan(60);

  // The filter leaves 'Fitting 499' and 'Fitting 4990' to 'Fitting 4999'. When the first is
  // removed, another moves up into its place, and the second click of the double click must not
  // remove that one too.
  await panel.getByRole('textbox').fill('ing 499');
  await button('Remove Fitting 499').dblclick();
  await button('Edit Fitting 4999').click();
  await panel.getByRole('textbox', { name: 'Edit Fitting 4999' }).fill('Dovetail');
  await panel.keyboard.press('Enter');
  await expect.poll(stored, PATIENCE).toContain('Dovetail');
  dialog.choose(at('dictionary.txt'));
  await button('Export dictionary').click();
  // Leaves out 'Fitting 499', which was removed, and 'Fitting 4999', which was renamed. The other
  // 4,998 keep their order, and the new word comes last.
  const kept = words.filter((word) => !/ 4999?$/.test(word));
  await expect
    .poll(() => readFileSync(at('dictionary.txt'), 'utf8'), PATIENCE)
    .toBe(`${[...kept, 'Dovetail'].join('\n')}\n`);
});

it('imports an exported CSV from the settings, and nothing the second time', async () => {
  const rows = ['Kick-off', 'Review'].map((title) => ({
    document_id: title,
    document_title: title,
    summary: 'What was said',
  }));
  writeFileSync(at('export.csv'), stringify(rows, { header: true }));
  dialog.choose(at('export.csv'));
  await goTo('Settings');
  await panel.locator('[data-section-id=notes]').click();
  await panel.locator('#granola').getByRole('button').click();
  await panel.getByRole('button', { name: 'Import 2 notes' }).click();
  await panel.getByText('Imported 2 notes').waitFor();
  // The dialog still answers with the same file. Both rows are known by now, so the preview finds
  // nothing new and the run skips them.
  expect(await orvane.bridge.granolaImportPickAndPreview()).toMatchObject({ newCount: 0, duplicateCount: 2 });
  expect(await orvane.bridge.granolaImportRun()).toMatchObject({ imported: 0, skipped: 2 });
});

it('transcribes a picked file without making a note, and lets a provider tell its speakers apart', async () => {
  const providers = await startProviderServer();
  // Registered at once, so that the server also stops when the test fails.
  onTestFinished(() => providers.stop());
  await orvane.quit();
  // The application stays on the network of the providers until the next launch puts it back on
  // the audio host.
  await launch(providers.env);
  const { bridge } = orvane;
  dialog.choose(HUMAN_SPEECH.file);
  const { filePaths: [file = ''] = [] } = await bridge.selectAudioFile({ multiple: true });
  expect(await bridge.getFileSize(file)).toBe(readFileSync(file).length);
  expect((await bridge.transcribeAudioFile(file, { provider: 'whisper', model: 'base' })).text).toContain(
    HUMAN_SPEECH.words,
  );

  await bridge.saveMistralKey(KEYS.mistral);
  const upload = uploadOf(file);
  // Spread last over the upload's own transcription settings, so that these three values win over
  // the local ones.
  const cloud = {
    useLocalWhisper: false,
    cloudTranscriptionProvider: 'mistral',
    cloudTranscriptionModel: 'voxtral-mini-latest',
  };
  const { note } = await bridge.processUpload({
    ...upload,
    diarization: { enabled: true },
    transcription: { ...upload.transcription, ...cloud },
  });
  expect(JSON.parse(note?.transcript ?? '')).toMatchObject([
    { text: providers.world.heard, speaker: 'speaker_0' },
  ]);
});

// Last, as an upload would wait behind the passes over these recordings.
it('finishes the import of a library that a crash cut short, without a double or a gap', async () => {
  const library = makeLibrary(at('Library/Application Support/MacWhisper'));
  // The day is put into the date behind a fixed zero, so this works up to day 9.
  for (let day = 1; day <= 9; day++)
    library.meeting(day, `2026-03-0${day} 10:00:00`, { session: { aiTitle: `Day ${day}` } });
  // The media files and the database are compared byte for byte at the end, because an import must
  // leave its source as it was.
  const source = () =>
    readdirSync(library.paths.externalMedia).map((name) =>
      readFileSync(join(library.paths.externalMedia, name), 'base64'),
    );
  const before = [source(), readFileSync(library.paths.db, 'base64')];
  const imported = () =>
    orvane.rows<{ id: number; title: string }>(
      "SELECT id, title FROM notes WHERE source_file LIKE 'macwhisper:%'",
    );

  // Left running on purpose. The kill below takes its answer away, and the catch swallows the
  // rejection.
  void orvane.bridge.macWhisperImport().catch(() => undefined);
  // With at least two notes in, the crash comes after the import has begun to store its work.
  // SIGKILL leaves the application no chance to tidy up.
  await expect.poll(() => imported().length, PATIENCE).toBeGreaterThan(1);
  orvane.process.kill('SIGKILL');
  await orvane.ended();
  await launch();
  expect(await orvane.bridge.macWhisperImport()).toMatchObject({ success: true, failed: [] });
  // A third run finds nothing left to import, so the second one has closed the gap.
  expect(await orvane.bridge.macWhisperImport()).toMatchObject({ total: 0 });
  expect(imported().map(({ title }) => title)).toEqual(
    Array.from({ length: 9 }, (_, index) => `Day ${index + 1}`),
  );
  // Both tracks have to be there for each note, including one that was being imported when the
  // crash came.
  for (const { id } of imported())
    expect((await orvane.bridge.getMeetingPipelineInfo(id))?.trackKinds).toHaveLength(2);
  expect([source(), readFileSync(library.paths.db, 'base64')]).toEqual(before);
});
