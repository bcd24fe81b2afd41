/*
 * Checks how the lines of a new alignment take over the speakers of the note's earlier lines:
 * which cluster inherits which `speaker_N`, which names and locks come along, and what happens to
 * names given to single turns. `said` makes aligned segments of five seconds and `old` makes
 * stored lines, which by default have no end and come from the system track. Inheritance goes by
 * time, so the timestamps of the two have to be read side by side. The last table tests on its own
 * how the type of a recorded note is chosen.
 */
import { expect, test } from 'vitest';
import type { StoredTranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';
import { buildNoteSegments } from './buildNoteSegments.ts';
import { resolveRecordedNoteType } from './recordedNoteType.ts';

/**
 * In epoch milliseconds, the clock of live lines; `ORIGIN + 11_000` is second 11 of the audio.
 */
const ORIGIN = 1_800_000_000_000;
const [A, B, ROOM] = ['remote_speaker_0', 'remote_speaker_1', 'room_speaker_1'];

const said = (speaker: string, timestamp: number, afterCall = false) => ({
  speaker,
  timestamp,
  end: timestamp + 5,
  afterCall,
  text: 'Words',
});
const old = (
  speaker: string,
  timestamp: number,
  more: Partial<StoredTranscriptSegment> = {},
): StoredTranscriptSegment => ({
  speaker,
  timestamp,
  source: 'system',
  text: 'Words',
  ...more,
});
/**
 * The room speaks first, at 0, so that a numbering by time would differ from the expected one, in
 * which the call comes first.
 */
const aligned = { segments: [said(ROOM, 0), said(A, 10), said(B, 600)], callEndedAt: null };

// The numbers are the ids of A, B and the room. New ids start above the highest one that the note
// has used: after speaker_4 come 5 and 6. An old line at 9.2 still votes for the segment at 10,
// but the one at 598.8 is 1.2 seconds before 600 and votes for nobody, so B gets a new number. In
// the last case speaker_7 no longer occurs in the note, so B does not get it back, nor speaker_1,
// which is fixed to A.
test.each<[string, StoredTranscriptSegment[], object, number[]]>([
  ['a first transcript numbers the call before the room', [], {}, [0, 1, 2]],
  ['new voices get numbers that nobody had', [old('speaker_4', 300), old('speaker_0', 600)], {}, [5, 0, 6]],
  ['a line votes up to a second early', [old('speaker_1', 9.2), old('speaker_0', 598.8)], {}, [1, 2, 3]],
  [
    'of two rivals the one with more text wins',
    [old('speaker_0', 10), old('speaker_0', 600, { text: 'Many more words' })],
    {},
    [1, 0, 2],
  ],
  [
    'who said little keeps their id, though a line that began in their words was longer',
    [
      old('speaker_0', 10),
      old('speaker_1', 12, { text: 'More words' }),
      old('speaker_1', 600, { text: 'Others' }),
    ],
    {},
    [0, 1, 2],
  ],
  [
    'the room inherits only from the room',
    [old('speaker_0', 1), old('speaker_1', 1, { source: 'mic' })],
    {},
    [2, 3, 1],
  ],
  [
    'live lines count from the start of the audio',
    [old('speaker_1', ORIGIN + 11_000), old('speaker_0', ORIGIN + 601_000)],
    { origin: ORIGIN },
    [1, 0, 2],
  ],
  [
    'a resumed note holds both clocks',
    [old('speaker_1', 11), old('speaker_3', ORIGIN + 601_000)],
    { origin: ORIGIN },
    [1, 3, 4],
  ],
  [
    'the last run’s ids hold while they are in use',
    [old('speaker_0', 10), old('speaker_1', 600)],
    { fixedIds: { [A]: 'speaker_1', [B]: 'speaker_7' } },
    [1, 2, 3],
  ],
])('%s', (_name, previous, inheritance, [a, b, room]) => {
  expect(buildNoteSegments(aligned, previous, inheritance).speakerIds).toEqual({
    [A]: `speaker_${a}`,
    [B]: `speaker_${b}`,
    [ROOM]: `speaker_${room}`,
  });
});

test.each([{}, { endTimestamp: 20 }])(
  'a quick and longer answer (%j) gives its name to nobody else',
  (end) => {
    // The old answer starts at 15, just where A's segment ends and 0.1 seconds before B's begins.
    // Its longer text must not outvote A's own line, whether or not its end is stored.
    const segments = [said(A, 10), said(B, 15.1)];
    const previous = [old('speaker_0', 10), old('speaker_1', 15, { text: 'A much longer answer', ...end })];
    expect(buildNoteSegments({ segments, callEndedAt: null }, previous).speakerIds).toEqual({
      [A]: 'speaker_0',
      [B]: 'speaker_1',
    });
  },
);

// Both clusters are declared one voice. The id that is kept is the first one with a name, or
// simply the first if none has one. Two different names are taken as the user's word that these
// are two people.
test.each<[string, Array<string | undefined>, number[]]>([
  ['keeps its first number', [], [0, 0]],
  ['keeps the name that it got later', [undefined, 'Dana'], [1, 1]],
  ['is one speaker under one name', ['Dana', 'Dana'], [0, 0]],
  ['stays two speakers under two names', ['Sam', 'Dana'], [0, 1]],
])('a voice that comes back in a resumed note %s', (_name, [first, second], [a, b]) => {
  const previous = [
    old('speaker_0', 10, { speakerName: first }),
    old('speaker_1', 600, { speakerName: second }),
  ];
  const { speakerIds } = buildNoteSegments({ ...aligned, voices: [[A, B]] }, previous);
  expect(speakerIds).toMatchObject({ [A]: `speaker_${a}`, [B]: `speaker_${b}` });
});

test.each([
  ['is the first', undefined, undefined, 'speaker_0'],
  ['keeps the name that it got', undefined, 'Dana', 'speaker_1'],
  ['takes the name of no other', 'Sam', undefined, 'speaker_1'],
])('a voice that was two until it proved to be the only one %s', (_name, first, second, id) => {
  // Both old speakers now fall to the single cluster A. The longer text of speaker_1 does not
  // count while neither has a name, and it decides when only speaker_0 has one, so that Sam's name
  // does not spread to lines that were never Sam's.
  const previous = [
    old('speaker_0', 10, { speakerName: first }),
    old('speaker_1', 20, { speakerName: second, text: 'Many more words' }),
  ];
  const segments = [said('you', 0), said(A, 10), said(A, 20)];
  expect(buildNoteSegments({ segments, callEndedAt: null }, previous).speakerIds).toMatchObject({ [A]: id });
});

test.each([
  ['Ann', 'speaker_0'],
  [undefined, 'you'],
])('whoever talks most in a room is %s', (speakerName, speaker) => {
  const inRoom = (id: string, timestamp: number, more = {}) => old(id, timestamp, { source: 'mic', ...more });
  // The segment at 20 has no old line of its own and gets its speaker from the cluster. With a
  // name the user's cluster becomes speaker_0, and without one it stays "you" instead of turning
  // into a numbered speaker.
  const previous = [inRoom('speaker_0', 0, { speakerName }), inRoom('speaker_1', 10, { speakerName: 'Bo' })];
  const segments = [said('you', 0), said(ROOM, 10), said('you', 20)];
  const { call } = buildNoteSegments({ segments, callEndedAt: null }, previous);
  expect(call.map((line) => [line.speaker, line.speakerName])).toEqual([
    [speaker, speakerName],
    ['speaker_1', 'Bo'],
    [speaker, speakerName],
  ]);
});

test.each([
  [A, 'speaker_0', undefined],
  [A, 'speaker_0', 'Bob'],
  ['you', 'you', undefined],
])('of %s a turn that was given to Ana stays hers, and the voice %s stays %s', (voice, speaker, name) => {
  const source = voice === 'you' ? 'mic' : 'system';
  // Each old line covers exactly the five seconds of its new segment, so the name of a single turn
  // can be found again by the time shared. Ana has one line of three, less than half, and is not
  // taken for the name of the voice.
  const line = (timestamp: number, speakerName?: string) =>
    old(speaker, timestamp, {
      source,
      endTimestamp: timestamp + 5,
      speakerName,
      speakerLocked: !!speakerName,
    });
  const segments = [said(voice, 10), said(voice, 20), said(voice, 30)];
  const { call } = buildNoteSegments({ segments, callEndedAt: null }, [
    line(10, 'Ana'),
    line(20, name),
    line(30, name),
  ]);
  expect(call.map(({ speakerName }) => speakerName)).toEqual(['Ana', name, name]);
});

// B's "Yes" from 15 to 20 lies wholly within the old line from 10 to 20 that was named Ana, and
// still must not take the name. A's later line at 40 gets it, though its old line had none.
test('a name that was given to a turn before a crash is that of the voice that spoke in it', () => {
  const live = (timestamp: number, speakerName?: string) =>
    old('speaker_0', timestamp, {
      endTimestamp: timestamp + 10,
      ...(speakerName
        ? { speakerName, speakerLocked: true, speakerLockSource: 'turn' }
        : { speakerStatus: 'provisional' }),
    });
  const segments = [said(A, 10), { ...said(B, 15), text: 'Yes' }, said(B, 25), said(A, 40)];
  const { call } = buildNoteSegments({ segments, callEndedAt: null }, [live(10, 'Ana'), live(25), live(40)]);
  expect(call.map(({ speakerName }) => speakerName)).toEqual(['Ana', undefined, undefined, 'Ana']);
});

test('names and locks survive, guesses do not, and talk after the call counts from its end', () => {
  // Sam comes first but is not locked, so the locked Dana replaces it. The placeholder name is
  // dropped, while its id speaker_1 is kept.
  const previous = [
    old('speaker_0', 10, { speakerName: 'Sam' }),
    old('speaker_0', 12, { speakerName: 'Dana', speakerLocked: true }),
    old('speaker_1', 20, { speakerName: 'Guess', speakerIsPlaceholder: true }),
  ];
  const segments = [said(A, 10), said(B, 20), said('remote_unknown', 30), said('you', 1250, true)];
  const { call, afterCall } = buildNoteSegments({ segments, callEndedAt: 1200 }, previous);
  // The index runs on over both lists, so the line after the call has the id `reprocessed-3`. Its
  // time is 1250 - 1200 = 50.
  const line = (index: number, timestamp: number) => ({
    id: `reprocessed-${index}`,
    text: 'Words',
    timestamp,
    endTimestamp: timestamp + 5,
    source: 'system',
  });
  const locked = { speakerLocked: true, speakerStatus: 'locked', speakerLockSource: 'user' };

  expect(call).toEqual([
    { ...line(0, 10), speaker: 'speaker_0', speakerName: 'Dana', speakerIsPlaceholder: false, ...locked },
    { ...line(1, 20), speaker: 'speaker_1', speakerIsPlaceholder: true },
    line(2, 30),
  ]);
  expect(afterCall).toEqual([{ ...line(3, 50), source: 'mic', speaker: 'you' }]);
});

// An upload stays one whatever was heard. Otherwise system audio makes a meeting, and without it a
// stored system line with real text does the same; blank text, a null entry or text that is not
// JSON does not.
test.each([
  ['upload', true, null, 'upload'],
  ['personal', true, null, 'meeting'],
  ['meeting', false, ' [{"source":"system","text":"Hi"}]', 'meeting'],
  ['meeting', false, '[{"source":"system","text":" "},null]', 'personal'],
  ['meeting', false, 'plain words', 'personal'],
] as const)(
  'a note of type %s with system audio %s and the transcript %s becomes %s',
  (currentType, systemAudioHeard, transcript, type) => {
    expect(resolveRecordedNoteType({ currentType, systemAudioHeard, transcript })).toBe(type);
  },
);
