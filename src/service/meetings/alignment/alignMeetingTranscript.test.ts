/*
 * Feeds made-up tracks through the aligner and compares the speaker lines, statistics and echo
 * verdicts that come out. A case lists stretches of level, timed words and voice turns; `track`
 * spreads the levels over frames of a tenth of a second, and `said` runs the aligner and flattens
 * its paragraphs into strings such as "you: Hi". Many cases sit close to the limit of a rule, so
 * that a tenth of a second or of a decibel changes who gets a word. CALL, ECHO and HELLO are
 * shared by several tests, and a change to them moves the numbers in all of those.
 */
import { expect, test } from 'vitest';
import { alignMeetingTranscript } from './alignMeetingTranscript.ts';
import type { AlignerTrackInput } from './records.ts';

/**
 * In seconds, the start included and the end not: as a level, [10, 40, -40] fills the frames 100
 * to 399.
 */
type Stretch<Value> = [from: number, to: number, value: Value];

/**
 * Times are seconds from the start of the track itself, but `startedAt` is in milliseconds on a
 * clock that both tracks share. With 5000 for the microphone and 0 for the call, second 15 of the
 * microphone is second 20 of the call.
 */
interface Made {
  levels?: Stretch<number>[];
  words?: Array<[start: number, word: string]>;
  turns?: Stretch<string>[];
  startedAt?: number;
}

/** Two minutes, silent but for the given stretches; the later stretch wins. */
const track = ({ levels = [], words = [], turns = [], startedAt = 0 }: Made): AlignerTrackInput => ({
  startedAt,
  loudness: Array.from(
    { length: 1200 },
    (_, frame) => levels.findLast(([from, to]) => frame >= from * 10 && frame < to * 10)?.[2] ?? -90,
  ),
  words: words.map(([start, word]) => ({ start, end: start + 0.3, word })),
  segments: turns.map(([start, end, speaker]) => ({ start, end, speaker })),
});

/**
 * A `null` system stays null instead of becoming a silent track, so that the aligner sees a
 * recording without a call. `hungUpAt` is in milliseconds, and words at or after the end that
 * follows from it are marked "(after)".
 */
async function said(system: Made | null, mic: Made, hungUpAt?: number): Promise<string[]> {
  const tracks = { system: system && track(system), mic: track(mic) };
  const { segments } = await alignMeetingTranscript(tracks, hungUpAt);
  return segments.map(({ speaker, text, afterCall }) => `${speaker}${afterCall ? ' (after)' : ''}: ${text}`);
}

test.each([
  ['in a pause', 80],
  ['in the midst of a sentence', 92],
])('an echo counts as one also from the moment on at which a headset comes off %s', async (_, from) => {
  // With 80 the call is silent from 70 to 80 and the echo starts together with its next stretch.
  // With 92 the two stretches join at 70, and the echo sets in while the call has already been
  // speaking for 22 seconds.
  const call: Made = {
    levels: [
      [0, 70, -20],
      [from === 80 ? 80 : 70, 110, -20],
    ],
    turns: [[0, 110, 'speaker_0']],
    words: [[95, 'Hello,']],
  };
  // The echo lies 8 dB below the call, far louder than a headset would leave it before. "yellow"
  // comes 0.3 seconds after "Hello," and has to go although the text differs, while "Hi" at 112
  // falls where the call is silent and stays the user's.
  const microphone: Made = {
    levels: [
      [from, 110, -28],
      [112, 114, -25],
    ],
    words: [
      [95.3, 'yellow'],
      [112, 'Hi'],
    ],
  };
  expect(await said(call, microphone)).toEqual(['remote_speaker_0: Hello,', 'you: Hi']);
});

/** The call speaks from second 10 to 40, and reaches the microphone 20 dB down. */
const CALL: Made = { levels: [[10, 40, -20]], turns: [[10, 40, 'speaker_0']], words: [[20, 'Hello,']] };
/**
 * It covers the same seconds as the call, at -40 against -20, which gives the coupling of -20 dB
 * that the cases below build on. Louder stretches are listed after it, because the later one wins
 * in `track`.
 */
const ECHO: Stretch<number> = [10, 40, -40];
const HELLO = 'remote_speaker_0: Hello,';

// The two loudness cases mark a limit of 10 dB over the call's own -20: at -10 the call's "Hello,"
// is taken for the user's voice coming back and disappears, at -10.1 it stays and the microphone's
// "hello" is dropped. In the last case the offset of -3 seconds puts "there" at -2.5, more than
// two seconds from the call's only turn at 10, hence `remote_unknown`.
test.each<[string, Made, string[]]>([
  ['the echo of a word is dropped', { levels: [ECHO], words: [[20.25, 'hello']] }, [HELLO]],
  ['so is its tail', { levels: [ECHO], words: [[20.7, 'hello']], turns: [[0, 40, 'u']] }, [HELLO]],
  ['and the same sound heard as another word', { levels: [ECHO], words: [[20.3, 'yellow']] }, [HELLO]],
  [
    'an echo that the call’s track missed goes to the call',
    { levels: [ECHO], words: [[22, 'there']] },
    [`${HELLO} there`],
  ],
  [
    'the user talks while the call is quiet',
    { levels: [ECHO, [2, 3, -25]], words: [[2, 'Hi']] },
    ['you: Hi', HELLO],
  ],
  [
    'the user talks over the call',
    { levels: [ECHO, [21, 22, -25]], words: [[21, 'Wait']] },
    [HELLO, 'you: Wait'],
  ],
  [
    'the far end plays the user back',
    { levels: [ECHO, [20, 21, -10]], words: [[20.1, 'hello']] },
    ['you: hello'],
  ],
  [
    'a twin that is not loud enough for that',
    { levels: [ECHO, [20, 21, -10.1]], words: [[20.1, 'hello']] },
    [HELLO],
  ],
  [
    'a microphone that started later',
    { startedAt: 5000, levels: [[5, 35, -40]], words: [[15, 'hello']] },
    [HELLO],
  ],
  [
    'a microphone that was open before the call’s track began',
    {
      startedAt: -3000,
      levels: [[0, 2, -25]],
      words: [
        [0.5, 'there'],
        [1.5, 'Morning'],
      ],
      turns: [
        [0, 1, 'u1'],
        [1, 10, 'u'],
      ],
    },
    ['remote_unknown: there', 'you: Morning', HELLO],
  ],
])('%s', async (_name, mic, lines) => {
  expect(await said(CALL, mic)).toEqual(lines);
});

// Hung up at 40 seconds, which is later than the end of "Hello," at 20.3, the call ends at 40 + 2
// = 42. "Bye" at 41.5 still belongs to it, and "So" at exactly 42 does not, which also splits the
// paragraph. Without a time of hanging up there is no end, and both words stay together.
test.each([
  ['that was hung up then', 40_000, [HELLO, 'you: Bye', 'you (after): So']],
  ['in which the others only listen from then on', undefined, [HELLO, 'you: Bye So']],
])('talk two seconds after the last sound of a call %s', async (_name, hungUpAt, lines) => {
  const mic: Made = {
    levels: [ECHO, [41, 43, -25]],
    words: [
      [41.5, 'Bye'],
      [42, 'So'],
    ],
  };
  expect(await said(CALL, mic, hungUpAt)).toEqual(lines);
});

// Beside a call the second voice needs 20 seconds of turns to become a person in the room: 50 to
// 70 is enough, 50 to 69 is not. With no call, 5 seconds do and 4 do not.
test('a second voice at the microphone is a person in the room only when it talks long', async () => {
  const room = (until: number): Made => ({
    turns: [
      [0, 50, 'speaker_0'],
      [50, until, 'speaker_1'],
    ],
    words: [
      [1, 'Mine'],
      [5.3, 'too'],
      [10, 'again'],
      [55, 'Hers'],
    ],
  });
  const besideCall = (until: number) => said(CALL, { ...room(until), levels: [ECHO, [50, 70, -20]] });
  expect((await besideCall(70)).at(-1)).toBe('room_speaker_1: Hers');
  expect((await besideCall(69)).at(-1)).toBe('you: Hers');
  // Without a call it cannot be that of one.
  expect(await said(null, room(55))).toEqual(['you: Mine too', 'you: again', 'room_speaker_1: Hers']);
  // The same recording shows where a paragraph breaks: from the end of "Mine" at 1.3 to "too" at
  // 5.3 are 4 seconds and the two stay joined, but the 4.4 seconds before "again" part it from
  // them.
  expect((await said(null, room(54))).at(-1)).toBe('you: Hers');
});

// The system track has a level but neither words nor turns, so the aligner empties its loudness.
// Otherwise "time" at 20.1 would be weighed against a louder sound at the same moment.
test('a chime of the computer takes no word out of what is said in a room', async () => {
  const room: Made = {
    levels: [[19, 22, -25]],
    words: [
      [19.7, 'Last'],
      [20.1, 'time'],
      [20.5, 'we'],
    ],
  };
  expect(await said({ levels: [[20, 20.3, -20]] }, room)).toEqual(['you: Last time we']);
});

// "stage." starts at 20.1, inside the turn of speaker_1, and yet goes to speaker_0, whose sentence
// it ends. The end of that sentence is also what lets "Okay." at 20.3 go to the next speaker.
test('a last word that is told as the answer begins stays in its sentence', async () => {
  const call: Made = {
    levels: [[0, 30, -20]],
    turns: [
      [10, 20, 'speaker_0'],
      [20, 30, 'speaker_1'],
    ],
    words: [
      [19.5, 'the'],
      [20.1, 'stage.'],
      [20.3, 'Okay.'],
    ],
  };
  expect(await said(call, {})).toEqual(['remote_speaker_0: the stage.', 'remote_speaker_1: Okay.']);
});

// Sorted by time the words interleave: They, Good, will, idea., stay. The lines must still come
// out as whole sentences, in the order in which the sentences begin, and the user's second
// sentence must not be pulled in front of the answer.
test('an answer that comes early cuts no sentence in two', async () => {
  const answer: Made['words'] = [
    [20.2, 'Good'],
    [20.5, 'idea.'],
  ];
  const mic: Made = {
    levels: [ECHO, [19, 24, -15]],
    words: [
      [19.8, 'They'],
      [20.3, 'will'],
      [20.8, 'stay.'],
      [21.4, 'We'],
      [21.7, 'hope.'],
    ],
  };
  expect(await said({ ...CALL, words: answer }, mic)).toEqual([
    'you: They will stay.',
    'remote_speaker_0: Good idea.',
    'you: We hope.',
  ]);
});

// The two seconds of speaker_2 are too little for a voice, so "ahem" counts as speaker_0's.
// "Three" at 47.3 is 2.3 seconds past the last turn, beyond the slack of 2, and remains unknown.
// "Thanks!" at 90 lies on frames of -90 and is the one word in `silentDropped`.
test('a cough is no speaker, a word over silence no word, and one far from every voice nobody’s', async () => {
  const system: Made = {
    levels: [[0, 60, -20]],
    turns: [
      [0, 15, 'speaker_0'],
      [16, 18, 'speaker_2'],
      [40, 45, 'speaker_1'],
    ],
    words: [
      [1, 'One'],
      [17, 'ahem'],
      [41, 'Two'],
      [47.3, 'Three'],
      [90, 'Thanks!'],
    ],
  };
  const aligned = await alignMeetingTranscript({ system: track(system) });
  expect(aligned.segments.map(({ speaker }) => speaker)).toEqual([
    ...['remote_speaker_0', 'remote_speaker_0', 'remote_speaker_1', 'remote_unknown'],
  ]);
  expect(aligned).toMatchObject({
    callEndedAt: null,
    stats: { bleedDropped: 0, bleedCredited: 0, silentDropped: 1, afterCall: 0, coupling: -20 },
  });
});

// At 13.85 the call has faded to -45 while the microphone still has -26, so by level alone the
// microphone is 19 dB louder. That must not pass for the far end playing the user back, which
// would cost the call its word, nor make "book" the user's, although a turn of "u" covers it.
test('the call keeps a last word whose time lies on its dying sound, while the echo is still loud', async () => {
  const call: Made = {
    levels: [
      [10, 13.8, -20],
      [13.8, 14, -45],
    ],
    turns: [[10, 14, 'speaker_0']],
    words: [[13.85, 'book']],
  };
  const microphone: Made = {
    levels: [
      [2, 6, -20],
      [10.2, 14, -26],
    ],
    turns: [
      [2, 6, 'u'],
      [13.5, 14.4, 'u'],
    ],
    words: [[13.8, 'book']],
  };
  expect(await said(call, microphone)).toEqual(['remote_speaker_0: book']);
});

// The echo runs from 10.5 to 14.5, only 4 dB below the call. What counts after it is a sound that
// stands out from the room: a word over a steady hum of -48 is dropped, while a softer one of -56
// is kept because all around it is at -90.
test.each<[string, Stretch<number>[], number, string[]]>([
  ['a misheard copy of its last word is nobody’s', [], 14.3, []],
  ['nor is a word that is made of the silence after it', [], 15.6, []],
  [
    'also where the room hums',
    [
      [0, 10.5, -48],
      [14.5, 120, -48],
    ],
    14.7,
    [],
  ],
  [
    'an answer that follows at once, no louder than the echo, is the user’s',
    [[14.6, 15, -24]],
    14.8,
    ['you: Yes'],
  ],
  ['and so is a soft word in the quiet', [[15.6, 16, -56]], 15.8, ['you: Yes']],
])('the call comes back loud and half a second late: %s', async (_name, sounds, start, own) => {
  const call: Made = { levels: [[10, 14, -20]], turns: [[10, 14, 'speaker_0']], words: [[13.7, 'book']] };
  // The diarizer takes the end of the echo for the user.
  const microphone: Made = {
    levels: [[10.5, 14.5, -24], ...sounds, [2, 6, -24]],
    turns: [
      [2, 6, 'u'],
      [14, 17, 'u'],
    ],
    words: [[start, 'Yes']],
  };
  expect(await said(call, microphone)).toEqual(['remote_speaker_0: book', ...own]);
});

// The echo stops at 14.1 and the user starts at 14.2, just 1 dB louder than it. Level can hardly
// tell the two apart here, and "The" comes only half a second after the call's last sound.
test('who answers at once keeps the first words, though the call could still ring', async () => {
  const call: Made = { levels: [[10, 14, -20]], turns: [[10, 14, 'speaker_0']], words: [[13.2, 'budget?']] };
  const microphone: Made = {
    levels: [
      [2, 6, -28],
      [10.1, 14.1, -32],
      [14.2, 15.5, -31],
    ],
    words: [
      [14.5, 'The'],
      [14.8, 'money'],
    ],
  };
  expect(await said(call, microphone)).toEqual(['remote_speaker_0: budget?', 'you: The money']);
});

/**
 * Ten words 0.3 seconds apart last 3 seconds, the length of the stretch that `sentencesAt` lays
 * under them.
 */
const SENTENCE = 'one two three four five six seven eight nine ten';
const sentencesAt = (starts: number[], level: number) => ({
  levels: starts.map((start): Stretch<number> => [start, start + 3, level]),
  words: starts.flatMap((start) =>
    SENTENCE.split(' ').map((word, index): [number, string] => [start + index * 0.3, word]),
  ),
});

test.each<[string, number[], number, number]>([
  ['an echo that is held back for seconds is nobody’s', [13.4, 33.1, 52.8], -30, 0],
  ['nor is one that runs ahead, because the microphone loses samples', [10, 28.8, 47], -30, 0],
  ['the user who reads one sentence back keeps it', [33.5], -30, 1],
  ['also with the echo of all of them around it', [10.1, 30.1, 33.7, 50.1], -30, 1],
  ['and so does the user whom the far end plays back, late and softly', [6.5, 26.5, 46.5], -15, 3],
])('%s', async (_name, starts, level, ownSentences) => {
  const call: Made = { ...sentencesAt([10, 30, 50], -20), turns: [[0, 60, 'speaker_0']] };
  const { levels, words } = sentencesAt(starts, level);
  const microphone: Made = { levels: [...levels, [41, 42, -20]], words: [...words, [41, 'Right']] };
  const { segments } = await alignMeetingTranscript({ system: track(call), mic: track(microphone) });
  const textsOf = (side: string) => segments.flatMap(({ source, text }) => (source === side ? text : []));
  expect(textsOf('system')).toEqual([SENTENCE, SENTENCE, SENTENCE]);
  expect(textsOf('mic').sort()).toEqual(['Right', ...new Array(ownSentences).fill(SENTENCE)]);
  // However far the echo had to be moved to fit the call, a word of the user keeps its own time.
  expect(segments).toContainEqual(expect.objectContaining({ text: 'Right', timestamp: 41 }));
});

// The pupil follows by 3.7, 3.9 and 3.6 seconds, as steadily as an echo might. What differs is the
// course of the levels: the teacher's words go -20, -28, -23 and the pupil's -39, -30, -39, so the
// one is no quieter copy of the other.
test('a pupil who repeats every sentence, softly and at once, keeps all of them', async () => {
  const spoken = (starts: number[], level: number, melody: number[]) => {
    const { words } = sentencesAt(starts, level);
    const levels = words.map(([start], at): Stretch<number> => {
      return [start, start + 0.3, level + (melody[at % melody.length] ?? 0)];
    });
    return { words, levels };
  };
  const teacher = spoken([10, 30, 50], -20, [0, -8, -3]);
  const call: Made = {
    ...teacher,
    levels: [...teacher.levels, [58, 59, -20]],
    turns: [[0, 60, 'speaker_0']],
  };
  expect(await said(call, spoken([13.7, 33.9, 53.6], -30, [-9, 0]))).toEqual(
    Array(3)
      .fill([`remote_speaker_0: ${SENTENCE}`, `you: ${SENTENCE}`])
      .flat(),
  );
});

// Neither track has words here, so the verdicts rest on the levels alone. The turn in `segments`
// is still needed, since a system track without words and turns loses its loudness. The sound at
// 6.0 to 6.3 seconds falls into the call's pause, and the stretch from 5.6 to 6.6 around it is
// therefore no mere echo.
test('an echo is known as such from the first moment on, and an answer over silence is none', async () => {
  const call = [
    -180, -180, -108, -72, -71, -18, -9, -29, -13, -17, -15, -17, -16, -13, -16, -27, -13, -13, -15, -15, -13,
    -13, -23, -18, -14, -19, -17, -15, -13, -14, -14, -15, -15, -17, -30, -38, -73, -180, -180, -180,
  ];
  const echo = [
    -180, -180, -81, -77, -40, -17, -19, -23, -19, -27, -20, -31, -19, -20, -25, -23, -19, -20, -22, -21, -18,
    -22, -36, -22, -20, -26, -26, -19, -18, -21, -20, -21, -21, -36, -38, -66, -94, -180, -180, -180,
  ];
  const pause = new Array(20).fill(-90);
  const segments = [{ start: 0.5, end: 4, speaker: 'speaker_0' }];
  const { isOnlyEcho } = await alignMeetingTranscript({
    system: { words: [], segments, loudness: [...call, ...pause, ...pause] },
    mic: { words: [], segments: [], loudness: [...echo, ...pause, -30, -20, -25, ...pause] },
  });
  expect([isOnlyEcho?.(0.1, 1.4), isOnlyEcho?.(2, 3), isOnlyEcho?.(5.6, 6.6)]).toEqual([true, true, false]);
});

// The echo is the call one frame later and 6 dB down. At frame 30 that would be -17 - 6 = -23, but
// the "Yes." puts -13 there, louder than the call itself. Three such frames within the 1.1 seconds
// asked about are enough for `false`.
test('a “Yes.” while the others go on talking is no echo of theirs', async () => {
  const call = Array.from({ length: 60 }, (_, frame) => -15 - (frame % 3));
  const echo = call.map((_, frame) => (call[frame - 1] ?? -60) - 6);
  const { isOnlyEcho } = await alignMeetingTranscript({
    system: { words: [], segments: [{ start: 0, end: 6, speaker: 'speaker_0' }], loudness: call },
    mic: { words: [], segments: [], loudness: echo.with(30, -13).with(31, -13).with(32, -14) },
  });
  expect([isOnlyEcho?.(1, 2), isOnlyEcho?.(2.6, 3.7)]).toEqual([true, false]);
});

test.each<[string, Made['words'], string[]]>([
  [
    'the end of a question whose echo the answer drowns is not the user’s',
    [
      [12.8, 'open'],
      [13, 'for'],
      [13.3, 'us?'],
      [13.4, 'Please.'],
    ],
    ['remote_speaker_0: open for us?', 'you: Please.'],
  ],
  [
    'an answer that repeats it is',
    [
      [12.8, 'open'],
      [13, 'for'],
      [13.4, 'us.'],
    ],
    ['remote_speaker_0: open for us?', 'you: us.'],
  ],
])('%s', async (_name, words, expected) => {
  const question: Made = {
    levels: [[10, 13, -20]],
    turns: [[10, 13, 'speaker_0']],
    words: [
      [12.4, 'open'],
      [12.6, 'for'],
      [12.8, 'us?'],
    ],
  };
  const levels: Stretch<number>[] = [
    [10, 13.1, -40],
    [13.1, 13.8, -20],
  ];
  expect(await said(question, { levels, words })).toEqual(expected);
});
