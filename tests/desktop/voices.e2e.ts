import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { like, voice } from '../../src/service/speakers/testing/madeVectors.ts';
import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { pcm16ToWav } from '../../src/shared/speech/audioUtils.ts';
import { addAudio } from '../data/livedInHome.ts';
import { installEngines } from '../servers/installEngines.ts';
import { installVoiceModels, makeConversation } from '../servers/models/madeVoices.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { untilTrue } from './untilTrue.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';
import { watchPlayback } from './watchPlayback.ts';

const PATIENCE = { timeout: 60_000 };

let desktop: VirtualDesktop;
let orvane: Orvane;
let panel: Page;

const resources = () => join(desktop.home, 'resources');
async function start(): Promise<void> {
  orvane = await launchOrvane(desktop, { panel: true, env: { ORVANE_RESOURCES: resources() } });
  panel = await orvane.window('control-panel');
  panel.setDefaultTimeout(PATIENCE.timeout);
  // Its window comes after its page, and until then nothing in it has the focus
  await untilTrue(panel, 'document.hasFocus()');
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await installEngines(resources(), 'sherpa-onnx-diarize');
  await start();
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

/** As a window saves a recording that has stopped. */
async function meetingWith(heard: Float32Array): Promise<number> {
  const noteId = (await orvane.bridge.saveNote('Call', '', 'meeting')).note?.id ?? 0;
  const lines = [0, 20].map((timestamp) => ({
    text: 'Hello',
    source: 'system',
    speaker: 'speaker_0',
    timestamp,
    endTimestamp: timestamp + 9,
  }));
  await orvane.bridge.updateNote(noteId, { transcript: JSON.stringify(lines) });
  await orvane.bridge.saveNoteSpeakerEmbeddings(noteId, { speaker_0: [...heard] });
  return noteId;
}
const nameIn = async (noteId: number) =>
  JSON.parse((await orvane.bridge.getNote(noteId))?.transcript ?? '')[0].speakerName;

it('says that the models are missing and cannot be had, and tells the speakers of a file apart once they are there', async () => {
  const { bridge } = orvane;
  expect(await bridge.getDiarizationModelStatus()).toEqual({ available: false, modelsDownloaded: false });
  const downloading = bridge.downloadDiarizationModels();
  await bridge.cancelDiarizationDownload();
  expect(await downloading).toMatchObject({ success: false });

  installVoiceModels(resources());
  expect(await bridge.getDiarizationModelStatus()).toEqual({ available: true, modelsDownloaded: true });
  const said = [
    'Good morning everyone, and welcome to our weekly meeting about the launch of the new product.',
    'The numbers of the last quarter look much better than any of us had expected in the month of May.',
  ] as const;
  const file = join(orvane.userData, 'call.wav');
  writeFileSync(
    file,
    pcm16ToWav(
      makeConversation([
        ['low', said[0]],
        ['high', said[1]],
      ]).pcm,
      24_000,
    ),
  );
  const { segments = [], durationSeconds = 0 } = await bridge.diarizeAudioFile(file);
  const { text } = await bridge.mergeSpeakerText(segments, said.join(' '), durationSeconds);
  expect(text?.replace(/ \d\d:\d\d - \d\d:\d\d/g, '')).toBe(
    `[Speaker 1]\n${said[0]}\n\n[Speaker 2]\n${said[1]}`,
  );
  expect(await bridge.deleteDiarizationModels()).toEqual({ success: true });
});

it('names a voice in all its meetings, follows a correction, and undoes both after a restart', async () => {
  const { bridge } = orvane;
  const [ann, bo] = [voice(0), like(voice(0), 0.8, 1)];
  const annsMeetings = [await meetingWith(ann), await meetingWith(ann)];
  const built = await bridge.voiceDirectoryBuild();
  const clusterId = (built.success && built.directory.clusters[0]?.id) || '';
  const applied = await bridge.voiceDirectoryApply({ clusterId, name: 'Ann' });
  expect(await Promise.all(annsMeetings.map(nameIn))).toEqual(['Ann', 'Ann']);

  const [first, second] = [await meetingWith(bo), await meetingWith(bo)];
  await bridge.attachSpeakerEmail(1, 'ann@firm.test');
  await expect.poll(() => Promise.all([first, second].map(nameIn)), PATIENCE).toEqual(['Ann', 'Ann']);
  const named = await bridge.setSpeakerMapping(first, 'speaker_0', 'Bo');
  expect([named, await nameIn(second)]).toMatchObject([{ correction: { switched: 1 } }, 'Bo']);

  await orvane.quit();
  await start();
  const correction = { id: (named.success && named.correction?.id) || 0 };
  expect(await orvane.bridge.speakerCorrectionUndo(correction)).toMatchObject({ restored: 1 });
  const confirm = { kind: 'apply', id: applied.success ? applied.applyId : 0 } as const;
  expect(await orvane.bridge.voiceDirectoryUndo(confirm)).toEqual({
    success: true,
    notes: 2,
    clusters: null,
  });
  expect(await Promise.all([...annsMeetings, second].map(nameIn))).toEqual([undefined, undefined, 'Ann']);
  expect(await orvane.bridge.voiceDirectorySummary()).toMatchObject({ summary: { voices: 1, meetings: 2 } });
});

it('names the one other invitee when a window adds them, and takes the settings of speakers', async () => {
  const { bridge } = orvane;
  const noteId = await meetingWith(voice(5));
  await bridge.updateNote(noteId, {
    participants: JSON.stringify([{ email: 'cy@firm.test', displayName: 'Cy' }]),
  });
  await expect.poll(() => nameIn(noteId), PATIENCE).toBe('Cy');
  expect(await bridge.getSpeakerMappings(noteId)).toMatchObject([{ source: 'auto-calendar' }]);

  const answers = await Promise.all([
    bridge.removeSpeakerMapping(noteId, 'speaker_0'),
    bridge.setSpeakerMatchThreshold(0.9),
    bridge.setSpeakerDiarizationEnabled(false),
    bridge.setMeetingSessionSpeakerConfig({ enabled: true, expectedCount: 3 }),
  ]);
  expect(answers).toEqual(Array(4).fill({ success: true }));
});

const button = (name: string | RegExp) => panel.getByRole('button', { name, exact: true }).first();
const see = (text: string) => panel.getByText(text).first().waitFor();
const card = (name: string | RegExp) => panel.getByRole('region', { name });
const hasFocus = (target: Locator) => target.evaluate((element) => element.matches(':focus'));
const untilFocused = (target: Locator) => expect.poll(() => hasFocus(target), PATIENCE).toBe(true);

/** Walks there with the Tab key, and presses a key. */
async function use(target: Locator, key: string, step = 'Tab'): Promise<void> {
  for (let steps = 0; !(await hasFocus(target)); steps++) {
    expect(steps, `steps to ${target}`).toBeLessThan(40);
    await panel.keyboard.press(step);
  }
  await panel.keyboard.press(key);
}

async function name(person: string): Promise<void> {
  await untilFocused(card('Voice 1'));
  await use(card('Voice 1').getByLabel('Name'), 'Control+a');
  await panel.keyboard.type(`${person}\n`);
}

it('lets voices be heard, split, named and skipped by keys alone, and takes the last naming back after a restart', async () => {
  // With a voice model, a start would take new fingerprints of these meetings from their made audio
  rmSync(join(resources(), 'bin', 'diarization-models'), { recursive: true, force: true });
  for (const { id } of orvane.rows<{ id: number }>('SELECT id FROM notes'))
    await orvane.bridge.deleteNote(id);
  const meetings: number[] = [];
  for (const heard of [7, 7, 7, 8, 8]) meetings.push(await meetingWith(voice(heard)));
  const database = new DatabaseManager({ userData: orvane.userData, logger: silentLogger });
  for (const id of meetings.slice(0, 3)) addAudio({ ...orvane, database }, id, Date.now(), 30);
  database.close();
  const names = () => Promise.all(meetings.map(nameIn)).then((found) => found.filter(Boolean).sort());
  const sound = await watchPlayback(panel);

  await use(button('Dictionary'), 'Enter');
  await see('Added by default');
  await use(button('Home'), 'Enter', 'Shift+Tab');
  await see('2 voices to name across 5 meetings');
  await use(button('Name voices'), 'Enter');
  await untilFocused(card('Voice 1'));
  await panel.keyboard.press('2');
  await expect.poll(async () => (await sound()).currentTime, PATIENCE).toBeGreaterThan(0.5);
  await panel.keyboard.press('Escape');
  expect(await sound()).toMatchObject({ paused: true });
  await panel.keyboard.press('ArrowDown');
  await untilFocused(card('Voice 2'));
  await panel.keyboard.press('Space');
  await see('This meeting’s audio isn’t available.');
  await panel.keyboard.press('k');
  await untilFocused(card('Voice 1'));

  await use(button('Not the same person'), 'Enter');
  await use(panel.getByRole('checkbox').first(), 'Space');
  await use(button('Move unchecked to a new voice'), 'Enter');
  await see('Show 1 voice heard once');
  await card(/^Voice/)
    .and(panel.locator(':focus'))
    .waitFor(); // a new card, drawn before it takes the focus
  await panel.keyboard.press('k');
  await name('Di');
  await see('1 of 2 named');
  await use(button('Skip'), 'Enter');
  await see('Named 1 person across 2 meetings');
  await use(button('Undo last change'), 'Enter', 'Shift+Tab');
  await name('Ed');
  await see('Named 2 people across 4 meetings');
  expect(await names()).toEqual(['Di', 'Di', 'Ed', 'Ed']);

  await orvane.quit();
  await start();
  await use(button('Voices'), 'Enter');
  await see('Last change: named Ed in 2 meetings');
  await use(button('Undo last change'), 'Enter');
  await untilFocused(card('Voice 1'));
  expect([await names(), await button('Undo last change').count()]).toEqual([['Di', 'Di'], 0]);
});
