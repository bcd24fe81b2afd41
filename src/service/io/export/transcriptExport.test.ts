import { createHash } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import type { MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import type { StoredSegment } from '../../../shared/transcripts/transcriptEntries.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { pipelineOf } from './archiveFacts.ts';
import { TranscriptExportService } from './transcriptExportService.ts';

const bed = storageTestBed();
const START = Date.UTC(2026, 8, 23, 22, 0, 57);
const AUDIO = {
  sessions: [{ startedAt: START, tracks: { system: { startedAt: START + 1500, durationSeconds: 60 } } }],
} as MeetingAudioMeta;

function setUp(meta: MeetingAudioMeta | null) {
  const { database } = bed;
  const runtime = { isRecording: () => false, isQueued: () => false, canRunPass: () => true };
  const rewrite = (id: number, lines: StoredSegment[]) =>
    database.notes.updateNote(
      id,
      { transcript: JSON.stringify(lines) },
      { touch: false, origin: 'recording' },
    );
  function noteWith(lines: StoredSegment[], sourceFile = '/home/me/talk.mp3'): number {
    const { id } = database.notes.saveNote('Talk', '', 'meeting', sourceFile).note;
    rewrite(id, lines);
    return id;
  }
  return {
    noteWith,
    rewrite,
    service: new TranscriptExportService({ ...runtime, database, archive: { read: () => meta } }),
  };
}

it('puts all lines on one clock and names only the speakers that somebody confirmed', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const { noteWith, service } = setUp(AUDIO);
  const id = noteWith([
    { text: 'one two - three', speaker: 'speaker_10', timestamp: 0, suggestedName: 'Maybe' },
    { text: 'live', source: 'mic', timestamp: START + 20_000, endTimestamp: START + 21_000 },
    {
      text: 'cut',
      speaker: 'speaker_2',
      timestamp: 5,
      endTimestamp: 4,
      speakerName: 'Old',
      speakerStatus: 'confirmed',
    },
    { text: 'locked', speaker: 'speaker_3', timestamp: 5.2, speakerName: 'Cy', speakerLocked: true },
    { text: 'who', speaker: 'remote_unknown' },
    { text: ' ' },
  ]);
  const { speakers } = bed.database;
  const profile = speakers.upsertSpeakerProfile('Bo', 'bo@x.org', new Uint8Array(2048));
  for (const speaker of ['speaker_2', 'speaker_3']) speakers.setSpeakerMapping(id, speaker, profile.id, 'Bo');

  const { rev, ...document } = service.get(id) ?? {};
  const expected = {
    id,
    title: 'Talk',
    kind: 'meeting',
    started_at: '2026-09-23T15:00:57-07:00',
    duration_seconds: 62,
    calendar: null,
    participants: [],
    labels: [],
    speakers: [
      { id: 'you', name: null, email: null, you: true, confirmed: true },
      { id: 'speaker_2', name: 'Bo', email: 'bo@x.org', you: false, confirmed: true },
      { id: 'speaker_3', name: 'Cy', email: null, you: false, confirmed: true },
      { id: 'speaker_10', name: null, email: null, you: false, confirmed: false },
    ],
    segments: [
      { start: 1.5, end: 2.55, speaker: 'speaker_10', text: 'one two - three' },
      { start: 6.5, end: 6.7, speaker: 'speaker_2', text: 'cut' },
      { start: 6.7, end: 7.3, speaker: 'speaker_3', text: 'locked' },
      { start: 6.7, end: 7.3, speaker: null, text: 'who' },
      { start: 20, end: 21, speaker: 'you', text: 'live' },
    ],
    pipeline: { state: 'processing', engine: null, ran_at: null, skipped_reason: null },
    source: { imported_from: null },
    deleted: false,
  };
  expect(document).toEqual(expected);
  expect(rev).toBe(
    createHash('sha256')
      .update(`orvane-transcript-export/1\n${JSON.stringify(expected)}`)
      .digest('hex')
      .slice(0, 32),
  );
});

it('tells a line that was given to somebody by hand from the rest of its voice', () => {
  const { noteWith, service } = setUp(null);
  const given = (speakerName: string) => ({ speakerName, speakerLocked: true });
  const id = noteWith([
    { text: 'a', speaker: 'speaker_0', timestamp: 0 },
    { text: 'b', speaker: 'speaker_0', timestamp: 5, ...given('Tom') },
    { text: 'c', speaker: 'speaker_0', timestamp: 10 },
    { text: 'd', source: 'mic', speaker: 'you', timestamp: 15, ...given('Lena') },
    { text: 'e', speaker: 'speaker_1', timestamp: 20 },
  ]);
  bed.database.speakers.setSpeakerMapping(id, 'speaker_0', null, 'Dana');
  bed.database.speakers.setSpeakerMapping(id, 'speaker_1', null, 'Tom');
  const { speakers = [], segments = [] } = service.get(id) ?? {};
  const nameOf = new Map(speakers.map((speaker) => [speaker.id, speaker.name]));
  expect(segments.map(({ speaker }) => nameOf.get(speaker ?? ''))).toEqual([
    ...['Dana', 'Tom', 'Dana', 'Lena', 'Tom'],
  ]);
  expect(speakers).toHaveLength(3);
});

it.each([
  ['goes on here', { ...AUDIO, secondsBefore: 60 }, undefined],
  ['went on elsewhere', null, START + 1500 - 60_000],
  ['went on elsewhere, and has no beginning', null, undefined],
])('keeps the times of a meeting that %s after a pass', (_case, meta, timelineAnchor) => {
  const { noteWith, service } = setUp(meta);
  const id = noteWith([
    { text: 'live', timestamp: START + 1500 },
    { text: 'rebuilt', timestamp: 3, endTimestamp: 60 },
  ]);
  bed.database.meetingNotes.updateNoteTranscriptMeta(id, { timelineAnchor });
  const [first, second] = service.get(id)?.segments ?? [];
  expect([first?.text, (second?.start ?? 0) - (first?.start ?? 0)]).toEqual(['rebuilt', 57]);
});

it('lists a new revision exactly when the document has changed', async () => {
  const { noteWith, rewrite, service } = setUp(null);
  const { notes, speakers, deletedNotes } = bed.database;
  const id = noteWith([{ text: 'Hello', speaker: 'speaker_0' }], 'granola:abc');
  noteWith([{ text: ' ' }]);
  const changes = [
    () => undefined,
    () => notes.updateNote(id, { content: 'A body', enhanced_content: 'A summary' }),
    () => rewrite(id, [{ text: 'Hallo', speaker: 'speaker_0' }]),
    () => speakers.setSpeakerMapping(id, 'speaker_0', null, 'Ann'),
  ];
  const revs: string[] = [];
  for (const change of changes) {
    change();
    revs.push((await service.list()).map(({ rev }) => rev).join());
  }
  expect(revs.map((rev) => revs.indexOf(rev))).toEqual([0, 0, 2, 3]);
  expect(service.get(id)).toMatchObject({ rev: revs[3], source: { imported_from: 'granola:abc' } });
  deletedNotes.deleteNotes([id]);
  expect([await service.list(), service.get(id)]).toEqual([[], null]);
  expect(await service.list({ includeDeleted: true })).toMatchObject([
    { id, deleted: true, pipeline: 'none' },
  ]);
});

it.each([
  [{}, { recording: true }, 'live', null],
  [{ reprocessedAt: 'then' }, { queued: true }, 'processing', null],
  [{ reprocessedAt: 'then' }, { canRunPass: false }, 'final', null],
  [{ reprocessSkipped: { reason: 'coverage' } }, {}, 'final', 'coverage'],
  [{ splitFrom: { noteId: 1, startSeconds: 0 } }, {}, 'final', null],
  [{}, { canRunPass: false }, 'final', 'helper-missing'],
])('audio with %j and %j is %s', (meta, runtime, state, skipped_reason) => {
  const facts = pipelineOf(
    { ...AUDIO, ...meta },
    { recording: false, queued: false, canRunPass: true, ...runtime },
  );
  expect(facts).toMatchObject({ state, skipped_reason });
});
