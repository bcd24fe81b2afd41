import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { like, voice } from '../../src/service/speakers/testing/madeVectors.ts';
import { pcm16ToWav } from '../../src/shared/speech/audioUtils.ts';
import { installEngines } from '../servers/installEngines.ts';
import { installVoiceModels, makeConversation } from '../servers/models/madeVoices.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let orvane: Orvane;

const resources = () => join(desktop.home, 'resources');
async function start(): Promise<void> {
  orvane = await launchOrvane(desktop, { env: { ORVANE_RESOURCES: resources() } });
}

beforeAll(async () => {
  desktop = await startVirtualDesktop();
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
  await orvane.bridge.saveNoteSpeakerEmbeddings(noteId, { speaker_0: [...heard] }, { origin: 'recording' });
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
  await expect.poll(() => Promise.all([first, second].map(nameIn))).toEqual(['Ann', 'Ann']);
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
  await expect.poll(() => nameIn(noteId)).toBe('Cy');
  expect(await bridge.getSpeakerMappings(noteId)).toMatchObject([{ source: 'auto-calendar' }]);

  const answers = await Promise.all([
    bridge.removeSpeakerMapping(noteId, 'speaker_0'),
    bridge.setSpeakerMatchThreshold(0.9),
    bridge.setSpeakerDiarizationEnabled(false),
    bridge.setMeetingSessionSpeakerConfig({ enabled: true, expectedCount: 3 }),
  ]);
  expect(answers).toEqual(Array(4).fill({ success: true }));
});
