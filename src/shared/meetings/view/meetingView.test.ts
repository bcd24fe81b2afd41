/*
 * Checks the view helpers as callers get them through the index module, mostly as tables of inputs
 * with the exact result expected. Small builders make turns and stored lines, and a translator
 * that echoes keys lets labels be compared without any language file. The cases sit on thresholds:
 * pauses, rounding, turns that begin within one second, the ends of sound sessions. The roster and
 * transcript tests run real lines through `buildTurns` first, so a change in how turns are cut
 * shows up here too.
 */
import { describe, expect, test } from 'vitest';
import type { Translate } from '../../translate.ts';
import type { TranscriptSegment } from '../transcript/segmentFields.ts';
import { buildTurns } from '../transcript/transcriptTurns.ts';
import * as view from './index.ts';

const EPOCH = 1_800_000_000_000;
/**
 * Gives the last part of the key and then the values in the order they were passed, so hours must
 * come before minutes in 'durationHoursMinutes 1 1'.
 */
const t: Translate = (key, values = {}) => [key.split('.').at(-1), ...Object.values(values)].join(' ');
/**
 * The 0.3 seconds that a turn lasts come back in the expected lengths, such as 1800.3.
 */
const turnsAt = (...starts: number[]) =>
  starts.map((start) => ({ id: `at ${start}`, start, end: start + 0.3 }));
const line = (
  timestamp: number,
  speaker: string,
  more: Partial<TranscriptSegment> = {},
): TranscriptSegment => ({
  id: `line ${timestamp}`,
  text: 'Some words.',
  source: speaker === 'you' ? 'mic' : 'system',
  speaker,
  timestamp,
  endTimestamp: timestamp + 5,
  ...more,
});

// A meeting without content has a transcript tab, but nothing wishes for it, so notes win. A
// remembered tab comes first only if it is available.
test.each([
  [{}, 'notes'],
  [{ isMeeting: true }, 'notes'],
  [{ hasTranscript: true }, 'transcript'],
  [{ hasTranscript: true, hasSummary: true }, 'summary'],
  [{ hasSummary: true, isRecording: true }, 'transcript'],
  [{ isRecording: true, remembered: 'notes' }, 'notes'],
  [{ hasSummary: true, remembered: 'transcript' }, 'summary'],
] as const)('a note with %o opens on %s', (facts, tab) => {
  const nothing = { hasTranscript: false, hasSummary: false, hasAudio: false };
  const note = { isMeeting: false, isRecording: false, ...nothing, ...facts };
  expect(view.initialNoteTab({ ...note, available: view.availableNoteTabs(note) })).toBe(tab);
});

// 59.6 rounds to 60 and so leaves the seconds branch; 3599 rounds to 60 minutes, which must read
// as one hour, not as 60 minutes.
test.each([
  [0.2, 'secondsShort 1'],
  [59.6, 'durationMinutes 1'],
  [90, 'durationMinutes 2'],
  [3599, 'durationHours 1'],
  [3660, 'durationHoursMinutes 1 1'],
])('%i seconds read as %s', (seconds, label) => {
  expect(view.formatDurationLabel(seconds, t)).toBe(label);
});

// The gap of 1799.7 seconds is under the longest pause and counts. The one from 130.3 to 187000 is
// cut out: 187060.3 - 10 - 186869.7 = 180.6.
test.each([
  ['no turns', [], 0],
  ['a break', [10, 1810], 1800.3],
  ['a meeting resumed two days later', [10, 130, 187_000, 187_060], 180.6],
])('the length of %s', (_name, starts, seconds) => {
  expect(view.turnsSpanSeconds(turnsAt(...starts))).toBeCloseTo(seconds);
});

// Anything within the pause shows 130.3, where the clock stopped. On the way back 190.3 lies past
// that point and gets the 186869.7 seconds added again, while 12 stays.
test('the clock of a meeting that was resumed two days later goes on where it stood, and finds back', () => {
  const clock = view.meetingClock(turnsAt(10, 130, 187_000, 187_060));
  const times = [12, 130.3, 5000, 187_000, 187_060];
  expect(times.map(clock.at).map(Math.round)).toEqual([12, 130, 130, 130, 190]);
  expect([12, 190.3].map(clock.when).map(Math.round)).toEqual([12, 187_060]);
});

// In the last row the rebuilt stamp 2 is the smallest and counts from the audio's origin, although
// a live stamp is there as well.
test.each([
  [[12.5], null, null],
  [[12.5], EPOCH, EPOCH + 12_500],
  [[EPOCH + 9, EPOCH + 5], EPOCH, EPOCH + 5],
  [[2, EPOCH + 600_000], EPOCH, EPOCH + 2000],
])('lines stamped %j over audio from %s began at %s', (stamps, origin, start) => {
  expect(
    view.meetingStartEpochMs(
      stamps.map((timestamp) => ({ timestamp })),
      origin,
    ),
  ).toBe(start);
});

// Four turns of five seconds make 20, of which Ana's two voices have 10. The equal shares are
// ordered by label, and the "Um." line leaves an entry without turns, which falls back to the
// first colour.
test('the roster joins the voices of one name, and keeps a guess only for the unnamed', () => {
  const segments = [
    line(0, 'you', { speakerName: 'Me' }),
    line(10, 'speaker_2', { suggestedName: 'Mei', suggestedProfileId: 4 }),
    line(20, 'speaker_0', { suggestedName: 'Mei' }),
    line(40, 'speaker_1'),
    line(60, 'speaker_5', { text: 'Um.' }),
  ];
  const names = { speaker_0: 'Ana', speaker_1: 'ana' };
  const roster = view.buildSpeakerRoster(
    segments,
    buildTurns(segments, { mode: 'clean', speakerMappings: names }),
    names,
    t,
  );
  expect(
    [...roster.values()].map((one) => [one.label, one.speakerIds, one.share, one.suggestedName, one.color]),
  ).toEqual([
    ['Ana', ['speaker_0', 'speaker_1'], 0.5, undefined, 'var(--color-speaker-2)'],
    ['label 3', ['speaker_2'], 0.25, 'Mei', 'var(--color-speaker-1)'],
    ['you', [], 0.25, undefined, 'var(--color-speaker-you)'],
    ['label 6', ['speaker_5'], 0, undefined, 'var(--color-speaker-1)'],
  ]);
});

// Two of these lines joined would run from 0 to 38, beyond the 30 allowed. The lines name no
// voice, so the label comes from the upload flag.
test('a file of one voice is a speaker, and can be played from every half minute', () => {
  const segments = [0, 20, 40].map((start) =>
    line(start, '', { source: 'system', endTimestamp: start + 18 }),
  );
  const turns = buildTurns(segments, { mode: 'clean', longestSeconds: 30 });
  const roster = view.buildSpeakerRoster(segments, turns, {}, t, true);
  expect([turns.map(({ start }) => start), [...roster.values()].map(({ label }) => label)]).toEqual([
    [0, 20, 40],
    ['label 1'],
  ]);
});

// Letters are taken by code point, or the script A would be cut in half.
test.each([
  [' ', '?'],
  ['ana', 'A'],
  [' 𝒜da de  lima', '𝒜L'],
])('the initials of %j are %s', (name, initials) => {
  expect(view.personInitials(name)).toBe(initials);
});

test.each([
  ['[1]', {}],
  ['{"insights":{"actions":[]},"pins":[1,"2"],"timelineAnchor":"3","importedFrom":{}}', { pins: [1] }],
  [
    '{"insights":{"chapters":[{"start":1,"title":"A"},{"start":"1","title":"B"},null],"questions":[" ","Why?",3]}}',
    {
      insights: {
        chapters: [{ start: 1, title: 'A' }],
        actions: [],
        questions: ['Why?'],
        transcriptHash: '',
        generatedAt: '',
      },
    },
  ],
])('of the stored %s, only what is sound is read', (stored, meta) => {
  expect(view.parseTranscriptMeta(stored)).toEqual(meta);
});

// The anchor moves back by 4 seconds, so a pin at 10 becomes 14 and still means the same moment.
test.each([
  [null, {}],
  [EPOCH, { timelineAnchor: EPOCH }],
  [EPOCH - 4000, { pins: [14], timelineAnchor: EPOCH - 4000 }],
])('a write on the anchor %s takes along %j', (anchor, patch) => {
  expect(view.anchorPatch({ pins: [10], timelineAnchor: EPOCH }, anchor)).toEqual(patch);
});

// The old id stays ticked in each case. 'later' is one second from 'open', but that was not
// ticked, so nothing passes on.
test.each([
  ['at a turn that has moved', [['b', 41, 'Call Ana']], ['a', 'b']],
  ['in other words', [['b', 41, 'Give Ana a call']], ['a', 'b']],
  ['no more, but another one later', [['b', 60, 'Write to Bo']], ['a']],
  [
    'as one of two',
    [
      ['b', 40, 'Phone Ana'],
      ['c', 41, 'Write to Bo'],
    ],
    ['a'],
  ],
] as const)('an action that is ticked off and is found again %s', (_how, found, done) => {
  const insights = { chapters: [], questions: [], transcriptHash: '', generatedAt: '' };
  const before = [
    { id: 'a', start: 40, text: 'Call Ana' },
    { id: 'open', start: 90, text: 'Pay' },
  ];
  const actions = found.map(([id, start, text]) => ({ id, start, text }));
  const meta = { insights: { ...insights, actions: before }, actionsDone: ['a'] };
  expect(view.keepTicks([...actions, { id: 'later', start: 91, text: 'Pay it' }], meta)).toEqual(done);
});

describe('on turns', () => {
  const turns = turnsAt(10, 65.1, 65.7, 80);

  // Shifted by 5, the starts are 7, 65.4 and 81. No turn begins at or after 81, so that chapter is
  // dropped, while the action falls to the last turn begun.
  test('a chapter stands above the next turn, and an action on the one in which it was said', () => {
    const timed = [2, 60.4, 76].map((start) => ({ id: '', title: '', text: '', start }));
    expect([...view.chaptersByTurn(timed, turns, 5).keys()]).toEqual(['at 10', 'at 65.1']);
    expect([...view.actionsByTurn(timed, turns, 5).keys()]).toEqual(['at 10', 'at 65.7', 'at 80']);
  });

  // Subtracting and adding 3.3 may not give back the exact start, and 65.1 and 65.7 share a
  // second; only the small tolerance in `turnAt` keeps their pins apart.
  test.each(turns)('a pin stays on the turn $id, and comes off it again', (turn) => {
    const pins = view.togglePin([], turn, turns, 3.3);
    expect([...view.pinsByTurn(pins, turns, 3.3).keys()]).toEqual([turn.id]);
    expect(view.togglePin(pins, turn, turns, 3.3)).toEqual([]);
  });

  test.each([64.6, 65.4])(
    'a pin at %d stays on its turn when that begins at 65.1 in a new transcript',
    (at) => {
      expect([...view.pinsByTurn([at], turnsAt(10, 65.1, 80)).keys()]).toEqual(['at 65.1']);
    },
  );

  // 65.1 is too early for the turn at 65.7, which becomes active a quarter second ahead, at 65.45.
  // The last turn ends at 80.3 and stays active for one second more.
  test.each([
    [9, -1],
    [9.8, 0],
    [40, 0],
    [65.1, 1],
    [65.5, 2],
    [81.2, 3],
    [81.4, -1],
  ])('the playhead at %d is on turn %i', (time, index) => {
    expect(view.activeTurnIndex(turns, time)).toBe(index);
  });
});

test('of two matches that overlap, the first is marked', () => {
  const matches = [2, 1].map((index) => ({ index, length: 2, global: index }));
  expect(view.splitHighlights('abcde', matches).map(Object.values)).toEqual([
    ['a', -1],
    ['bc', 1],
    ['de', -1],
  ]);
});

test('a stored transcript reads with names and clocks, and plain text as it is', () => {
  const stored = [line(EPOCH, 'you'), line(EPOCH + 3_725_000, 'speaker_1', { speakerName: 'Ana' })];
  expect(view.readableTranscript(JSON.stringify(stored), t)).toBe(
    'you [00:00]: Some words.\n\nAna [1:02:05]: Some words.',
  );
  expect(view.readableTranscript('just words', t)).toBe('just words');
});

// The sessions cover -1 to 9 and 20 to 30. Zero means the very beginning, not one second in, and
// 30.4 is still within the tolerance after the end.
test.each([
  [-5, { index: 0, offset: 0 }],
  [-0.5, { index: 0, offset: 0.5 }],
  [0, { index: 0, offset: 0 }],
  [9, { index: 1, offset: 0 }],
  [25, { index: 1, offset: 5 }],
  [30.4, { index: 1, offset: 9.95 }],
  [30.6, null],
])('second %d lies at %j', (time, position) => {
  const sessions = [-1, 20].map((offsetSeconds) => ({ id: '', url: '', offsetSeconds, durationSeconds: 10 }));
  expect(view.locateInSessions(sessions, time)).toEqual(position);
});
