// The real diarizer, embedding worker and voice activity runtime, over made networks and made voices.
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { installEngines } from '../../../tests/servers/installEngines.ts';
import {
  installVoiceModels,
  type MadeVoice,
  makeConversation,
} from '../../../tests/servers/models/madeVoices.ts';
import { pcm16ToWav } from '../../shared/speech/audioUtils.ts';
import type { LiveLine } from './diarization/mergeWithTranscript.ts';
import type { SpeakerIdentification } from './live/liveSpeakerIdentifier.ts';
import type { StoppedRecording } from './meeting/diarizeRecording.ts';
import { saveTranscript } from './storedTranscript.ts';
import { speakersTestBed } from './testing/speakersTestBed.ts';

/**
 * The turn's place in the conversation picks its sentence, so a voice that speaks twice says two
 * different things. More than four turns would leave the later ones without text.
 */
const SENTENCES = [
  'Good morning everyone, and welcome to our weekly meeting about the launch of the new product.',
  'Thank you. The numbers of the last quarter look much better than any of us had expected in May.',
  'That is very good news, and we should tell the whole team about it before the end of the week.',
  'I will write a short summary this afternoon and send it round to all who could not be here today.',
];
const MONDAY = Date.UTC(2025, 2, 3, 9);
const HOUR = 3_600_000;

const bed = speakersTestBed();
const resources = mkdtempSync(join(tmpdir(), 'orvane-speakers-test-'));
// Done once for all tests here. The environment variable has to point to the folder before a test
// looks for an engine or a model.
beforeAll(async () => {
  await installEngines(resources, 'sherpa-onnx-diarize', 'onnxWorker');
  installVoiceModels(resources);
  vi.stubEnv('ORVANE_RESOURCES', resources);
});
// Stops the embedding worker after each test, so that none is left over for the next one.
afterEach(() => bed.running.onnx.stop());
afterAll(() => rmSync(resources, { recursive: true }));

const conversation = (...voices: MadeVoice[]) =>
  makeConversation(voices.map((voice, turn) => [voice, SENTENCES[turn] ?? '']));
const newNote = () => bed.database.notes.saveNote('Call', '', 'meeting').note.id;

/** Stops a recording, and saves what comes of it as a window does. */
async function record(
  noteId: number,
  startedAt: number,
  voices: MadeVoice[],
  more: Partial<StoppedRecording> = {},
) {
  const { pcm, starts } = conversation(...voices);
  const pcmPath = join(bed.storage.userData, 'system.pcm');
  writeFileSync(pcmPath, pcm);
  // One system line for each turn, stamped where the turn starts: a start of 2.5 seconds becomes
  // startedAt + 2500. The microphone line is not part of the diarized source and is expected back
  // as `you`.
  const lines: LiveLine[] = [
    ...starts.map((start) => ({
      text: 'Theirs',
      source: 'system' as const,
      timestamp: startedAt + start * 1000,
    })),
    { text: 'Mine', source: 'mic', timestamp: startedAt + 20_000 },
  ];
  // `more` is spread last, so a test can add live state or replace a default.
  const recording = {
    pcmPath,
    diarizedSource: 'system' as const,
    startedAt,
    segments: lines,
    noteId,
    ...more,
  };
  const { segments, speakerEmbeddings } = await bed.running.speakers.diarizeRecording(recording);
  // Diarization may only label the lines: none may be lost, moved or given another time.
  expect(segments.map(({ timestamp }) => timestamp)).toEqual(lines.map(({ timestamp }) => timestamp));
  // The new lines go behind those the note already has, which is what makes a second recording a
  // resumed note.
  saveTranscript(bed.database.notes, noteId, [...bed.transcript(noteId), ...segments]);
  await bed.ask('saveNoteSpeakerEmbeddings', noteId, speakerEmbeddings ?? {});
  // Gives the name where there is one and the speaker's label otherwise, so the expected lists
  // below mix both.
  return segments.map(({ speaker, speakerName }) => speakerName ?? speaker);
}

it('tells two voices apart, and knows in the next meeting the one that was named', async () => {
  const first = newNote();
  const speakers = await record(first, MONDAY, ['low', 'high', 'low', 'high']);
  expect(speakers).toEqual(['speaker_0', 'speaker_1', 'speaker_0', 'speaker_1', 'you']);
  await bed.ask('setSpeakerMapping', first, 'speaker_1', 'Ann');

  const next = newNote();
  // The high voice was speaker_1 in the first meeting and speaks first in this one. The name must
  // therefore follow the voice and not the number.
  expect(await record(next, MONDAY + HOUR, ['high', 'low', 'high'])).toEqual([
    'Ann',
    'speaker_1',
    'Ann',
    'you',
  ]);
  // The list must match in length too, so the unnamed low voice may have no mapping.
  expect(await bed.ask('getSpeakerMappings', next)).toMatchObject([
    { speaker_id: 'speaker_0', source: 'auto-profile' },
  ]);
  // No process file may remain once the recordings are done.
  expect(readdirSync(join(bed.storage.userData, 'sidecar-pids'))).toEqual([]);
});

it('gives the voices of a resumed note numbers of their own', async () => {
  const noteId = newNote();
  await record(noteId, MONDAY, ['low']);
  await bed.ask('setSpeakerMapping', noteId, 'speaker_0', 'Bo');
  // Kept for comparison, because a second pass that counted from 0 again would store the high
  // voice over Bo's.
  const bo = bed.database.speakers.getNoteSpeakerEmbedding(noteId, 'speaker_0');

  // The new voice takes the next free number, and the known one is recognised although it comes
  // second.
  expect(await record(noteId, MONDAY + HOUR, ['high', 'low'])).toEqual(['speaker_1', 'Bo', 'you']);
  expect(bed.database.speakers.getNoteSpeakerEmbedding(noteId, 'speaker_0')).toEqual(bo);
});

it('follows the voices live, keeps the name of an old note away from them, and carries their own over', async () => {
  const { live, meeting } = bed.running.speakers;
  const [old, noteId] = [newNote(), newNote()];
  const heard: SpeakerIdentification[] = [];
  // This comes before the live start, because the identifier takes its first speaker number from
  // the note of the meeting.
  meeting.begin(noteId);
  expect(await live.start({ onSpeakerIdentified: (one) => heard.push(one) })).toBe(true);
  const { pcm } = conversation('low', 'high', 'low');
  for (let at = 0; at < pcm.length; at += 4800) void live.feedAudio(pcm.subarray(at, at + 4800));
  await live.recluster();
  // One turn can be reported several times. Only the first report in a run with the same start
  // time is kept.
  const turns = heard.filter(({ startTime }, at) => startTime !== heard[at - 1]?.startTime);
  expect(turns.map(({ speakerId }) => speakerId)).toEqual(['speaker_0', 'speaker_1', 'speaker_0']);

  // The old note is not the one in the meeting and has no recording, so there is no voice to make
  // a profile from. The meeting has a speaker_0 as well, and that one must stay unnamed.
  expect(await bed.ask('setSpeakerMapping', old, 'speaker_0', 'Old friend')).toMatchObject({
    profileId: null,
  });
  // Profile 1 is the first of all, so the naming before made none.
  expect(await bed.ask('setSpeakerMapping', noteId, 'speaker_1', 'Ann')).toMatchObject({ profileId: 1 });
  const liveSpeakerState = await live.stop();
  expect(Object.values(liveSpeakerState).map(({ displayName }) => displayName)).toEqual([null, 'Ann']);

  // The voices now come in the opposite order, so Ann is speaker_1 live but speaker_0 in the
  // recording. The name has to be carried over by voice, and it still counts as given by the user.
  const speakers = await record(noteId, MONDAY, ['high', 'low'], {
    liveSpeakerState,
    speakerConfig: meeting.end(),
  });
  expect(speakers).toEqual(['Ann', 'speaker_1', 'you']);
  expect(await bed.ask('getSpeakerMappings', noteId)).toMatchObject([
    { speaker_id: 'speaker_0', source: 'user' },
  ]);
});

it('diarizes a picked file, with or without a count, but only an allowed one and only until it is cancelled', async () => {
  const file = join(bed.storage.userData, 'picked.wav');
  writeFileSync(file, pcm16ToWav(conversation('low', 'high', 'low').pcm, 24_000));
  const speakersOf = async (numSpeakers?: number) =>
    new Set(
      (await bed.ask('diarizeAudioFile', file, { numSpeakers })).segments?.map(({ speaker }) => speaker),
    ).size;
  // Left to itself the diarizer finds both voices, while a count of one joins them under a single
  // label.
  expect([await speakersOf(), await speakersOf(1)]).toEqual([2, 1]);
  // This very file exists, so the refusal comes from the path check and not from a missing file.
  expect(await bed.ask('diarizeAudioFile', import.meta.filename)).toEqual({
    success: false,
    error: 'File path not allowed',
  });

  // Not awaited yet, so that the cancel with the same id arrives while the work is pending.
  const cancelled = bed.ask('diarizeAudioFile', file, { requestId: 'one' });
  bed.running.uploadCancels.cancel('one');
  expect(await cancelled).toEqual({ success: false, error: 'Cancelled', code: 'UPLOAD_CANCELLED' });
});
