/*
 * Tests how call speakers get their voice fingerprints and how stored ones are refreshed from
 * recordings. The first two tests use made-up turns and a fake embedder; the last runs the refresh
 * three times on one test database, with a shared count of track reads that decides which read
 * fails and which vector comes out.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import { toFloat32 } from '../../../shared/speakers/voiceVector.ts';
import { saveTranscript } from '../storedTranscript.ts';
import { voice } from '../testing/madeVectors.ts';
import { speakersTestBed } from '../testing/speakersTestBed.ts';
import { embedCallSpeakers, embeddingWindows } from './meetingSpeakerEmbeddings.ts';
import { runFingerprintRefresh, STATE_FILE } from './speakerFingerprintRefresh.ts';

const bed = speakersTestBed();
const turn = (timestamp: number, end: number, speaker = 'remote_speaker_0') => ({ speaker, timestamp, end });

it('takes the middles of the long turns, and the short ones only where there is no other', () => {
  const spans = (...turns: ReturnType<typeof turn>[]) =>
    embeddingWindows(turns).map(({ start, end }) => [start, end]);
  // The turn 20–40 is trimmed to 20.25–39.75, which is 19.5 s; taking 5.75 s off each side leaves
  // the middle eight. The turn 0–3 is left out because longer ones exist.
  expect(spans(turn(0, 3), turn(10, 15), turn(20, 40))).toEqual([
    [26, 34],
    [10.25, 14.75],
  ]);
  // Trimming leaves 2.5 s of the first turn and 1.2 s of the second, which is below the minimum of
  // 1.5.
  expect(spans(turn(0, 3), turn(5, 6.7))).toEqual([[0.25, 2.75]]);
});

it('fingerprints only the known voices of the call, each window weighing the same', async () => {
  const answers = [
    [30, 0],
    [0, 1],
  ];
  // The samples end at 20 s, but the window of the third turn starts at 20.5, so its clip is empty
  // and is never embedded.
  const fingerprints = await embedCallSpeakers({
    segments: [
      turn(0, 5),
      turn(5, 10),
      turn(19, 30),
      ...['you', 'room_0', 'remote_unknown'].map((other) => turn(0, 9, other)),
    ],
    samples: new Int16Array(20 * 16_000),
    sampleRate: 16_000,
    // An embedding beyond the expected two would get the fallback and spoil the result.
    embed: async () => Float32Array.from(answers.shift() ?? [-9, -9]),
  });
  // Equal parts although one vector is 30 times as long: each is brought to length 1 before
  // averaging.
  expect(fingerprints).toEqual(new Map([['remote_speaker_0', Float32Array.of(Math.SQRT1_2, Math.SQRT1_2)]]));
});

it('refreshes each note once, from the recording with most talk, and comes back to one that failed', async () => {
  const [resumed, withoutAudio, broken] = [
    bed.meeting([voice(9), voice(8)]),
    bed.meeting([voice(9)]),
    bed.meeting([voice(9)]),
  ];
  const line = (timestamp: number, endTimestamp: number) => ({
    text: 'x',
    source: 'system' as const,
    speaker: 'speaker_0',
    timestamp,
    endTimestamp,
  });
  // Six seconds of talk at the start and nine from 100 s on, so the second recording holds more.
  saveTranscript(bed.database.notes, resumed, [line(0, 6), line(100, 109)]);
  const system = (startedAt: number) => ({
    file: '',
    format: 'm4a' as const,
    startedAt,
    durationSeconds: 30,
    path: import.meta.filename,
  });
  // Start times in milliseconds, 100 s apart, which puts the second line at the start of the
  // second recording.
  const sessions = [1000, 101_000].map((startedAt) => ({
    id: '',
    dir: '',
    startedAt,
    tracks: { system: system(startedAt) },
  }));
  const meta: MeetingAudioMeta = { version: 2, noteId: 0, sampleRate: 24_000, createdAt: null, sessions };
  // Counts on across all three runs, so only the first run meets the damaged third read.
  let reads = 0;
  const run = () =>
    runFingerprintRefresh({
      ...bed.storage,
      readAudioMeta: (noteId) => (noteId === withoutAudio ? null : meta),
      readTrack: async () =>
        ++reads === 3 ? Promise.reject(new Error('Damaged')) : new Int16Array(30 * 16_000),
      embed: async () => voice(reads),
    });
  const stored = (noteId: number) =>
    bed.database.speakers.getNoteSpeakerEmbeddings(noteId).map(({ embedding }) => toFloat32(embedding));

  expect(await run()).toEqual({ refreshed: 1, skipped: 1 });
  // `voice(2)` comes from the second read. The other speaker of that note and the note whose read
  // failed keep their old vectors.
  expect([stored(resumed), stored(broken)]).toEqual([[voice(2), voice(8)], [voice(9)]]);
  // The second run takes up only the failed note; the one without audio is not counted as skipped
  // again.
  expect([await run(), await run()]).toEqual([
    { refreshed: 1, skipped: 0 },
    { refreshed: 0, skipped: 0 },
  ]);
  expect(readFileSync(join(bed.storage.userData, STATE_FILE), 'utf8')).toBe('{"version":2,"done":[1,2,3]}');
});
