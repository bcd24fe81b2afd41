/*
 * Runs passes over a note's kept audio against a real database and archive, with made-up engines,
 * and checks what becomes of the note. `meeting` saves a note, writes its earlier lines, archives
 * a recording and returns helpers that share one list of engine calls and one of announcements. A
 * test then changes the lines, the request or an engine, runs the pass and reads the note back.
 * Lines from before a pass are stamped in epoch milliseconds and those it writes in seconds of the
 * timeline, so both kinds can stand in one transcript.
 */
import { basename } from 'node:path';
import { expect, test } from 'vitest';
import { type RecordedText, timelineOrigin } from '../../../shared/meetings/audioMeta.ts';
import { FLUID_DIARIZER_ID, FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { storedLines } from '../alignment/recordedNoteType.ts';
import { openMeetingAudio } from '../archive/openMeetingAudio.ts';
import { TimeLimitError } from '../engines/runHelper.ts';
import { rawTrack, scratchFolder, tones } from '../testing/madeAudio.ts';
import { wasPassUndone } from './keepNoteWords.ts';
import { type JobNeeds, reprocessMeetingNote } from './reprocessMeetingNote.ts';

/**
 * 2027-01-15 08:00:00 UTC in milliseconds. A live line at START + 300 therefore belongs at second
 * 0.3 of the first recording.
 */
const START = 1_800_000_000_000;
const bed = storageTestBed();

/**
 * Each word lasts a tenth of a second: 'First Second' from 0.2 gives 0.2 to 0.3 and 0.3 to 0.4.
 */
const spoken = (text: string, from: number) =>
  text.split(' ').map((word, index) => ({ word, start: from + index * 0.1, end: from + (index + 1) * 0.1 }));
const chat = (count: number) => Array(count).fill('chat').join(' ');

/** Each recording: two voices on the call until second 4, the user at 5, and what else they say from 8 on. */
async function meeting(
  transcript: object[] = [],
  afterCall = '',
  text: RecordedText = { by: 'whisper:base', isWhole: true },
  callEndedAt?: number,
) {
  const { database } = bed;
  const archive = openMeetingAudio({ userData: scratchFolder(), database });
  const { id } = database.notes.saveNote('Planning', '', 'meeting').note;
  const write = (lines: object[]) => database.notes.updateNote(id, { transcript: JSON.stringify(lines) });
  // With fewer than 12 seconds for the microphone, its track ends before that of the call, which
  // is how tests make one that broke off.
  const record = (startedAt: number, micSeconds = 12) =>
    archive.archive(id, {
      system: { ...rawTrack(tones(12, [[0, 4]]), startedAt), text, callEndedAt },
      mic: rawTrack(tones(micSeconds, [[5, 12]]), startedAt),
    });
  const calls: string[] = [];
  const told: string[] = [];
  const needs: JobNeeds = {
    archive,
    database,
    logger: bed.logger,
    ffmpegPath: 'ffmpeg',
    defaultEngineId: FLUID_ENGINE_ID,
    defaultDiarizerId: FLUID_DIARIZER_ID,
    // Makes one engine missing, so that a test can tell a default that gives way from an engine
    // asked for by name.
    engineUnavailable: (engineId) => (engineId === 'whisper:small' ? 'not-downloaded' : null),
    diarizerUnavailable: () => null,
    async transcribe(engineId, wav) {
      calls.push(`${engineId} ${basename(wav)}`);
      const mic = [...spoken('Mine', 5), ...(afterCall ? spoken(afterCall, 8) : [])];
      // The words fit the turns that `diarize` returns: 'First' at 0.2 lies in the turn from 0 to
      // 2, 'Second' at 3.5 in the one from 3 to 4.
      return { words: wav.endsWith('mic.wav') ? mic : [...spoken('First', 0.2), ...spoken('Second', 3.5)] };
    },
    async diarize(_id, wav, { numSpeakers }) {
      // The count is part of the entry, so a test can see both that the diarizer ran and how many
      // voices it was told to find.
      calls.push(`${numSpeakers} voices ${basename(wav)}`);
      return {
        segments: [
          { start: 0, end: 2, speaker: 'speaker_0' },
          { start: 3, end: 4, speaker: 'speaker_1' },
        ],
      };
    },
    transcriptionContext: () => null,
    afterCallTitle: ({ title }) => `${title} (after the call)`,
    isNoteRecording: () => false,
    onProgress: () => undefined,
    onNoteUpdated: () => told.push('updated'),
    // Reads the archive at the moment of the announcement, which shows that the new note's id was
    // on record before anybody heard of the note.
    onNoteAdded: () => told.push(`added, with ${archive.read(id)?.splitNoteId} on record`),
    log: () => undefined,
    track: (_event, { outcome }) => told.push(outcome ?? ''),
  };
  write(transcript);
  await record(START);
  const lines = (noteId = id) => storedLines(database.notes.getNote(noteId)?.transcript ?? null);
  const read = (noteId = id) =>
    lines(noteId).map(
      ({ timestamp, speaker, speakerName, text }) =>
        `${timestamp?.toFixed(1)} ${speakerName ?? speaker}: ${text}`,
    );
  // `more` replaces `redo` as a whole: a test that passes `{ speakers: true }` leaves `words`
  // unset.
  const request = (more: object) =>
    archive.setPendingRequest(id, {
      id: 'r',
      requestedAt: null,
      redo: { words: true, speakers: true },
      ...more,
    });
  const run = (more: Partial<JobNeeds> = {}) => reprocessMeetingNote(id, { ...needs, ...more });
  return { id, archive, needs, calls, told, write, record, lines, read, request, run };
}

const live = (timestamp: number, speaker: string, speakerName?: string) => ({
  text: 'Live',
  source: 'system',
  timestamp,
  speaker,
  speakerName,
});

test('a pass rewrites the note, keeps its names and its place, and forgets speakers that are gone', async () => {
  const { id, archive, read, told, run } = await meeting([
    live(START + 300, 'speaker_1', 'Dana'),
    { ...live(START + 9000, 'speaker_0', 'Nobody'), text: 'Four words of noise' },
  ]);
  const { speakers, notes } = bed.database;
  speakers.setSpeakerMapping(id, 'speaker_1', null, 'Dana');
  speakers.setSpeakerMapping(id, 'speaker_0', null, 'Nobody');
  speakers.setSpeakerMapping(id, 'speaker_2', null, 'Whom other lines named');
  // An old date, so that a pass which touches it, and so moves the note in a list sorted by it, is
  // noticed.
  bed.database.sql("UPDATE notes SET updated_at = '2020-01-01 00:00:00'").run();

  expect(await run()).toEqual({ call: 3, afterCall: 0, splitNoteId: null });
  // The voice at 0.2 takes over Dana and her key from the live line at 0.3. The one at 3.5 gets
  // `speaker_2`, whose earlier name must not stick to it, so the mapping goes along with that of
  // `speaker_0`.
  expect(read()).toEqual(['0.2 Dana: First', '3.5 speaker_2: Second', '5.0 you: Mine']);
  expect([...notes.getSpeakerNames(id)]).toEqual([['speaker_1', 'Dana']]);
  expect([notes.getNote(id)?.updated_at, told, archive.unprocessedNoteIds()]).toEqual([
    '2020-01-01 00:00:00',
    ['updated', 'success'],
    [],
  ]);
});

// Nothing is heard on the call, so both voices come from the microphone. The second has the longer
// turn, 5 to 12 against 0 to 5, and must still not be taken for the user unless the earlier line
// said so.
test.each([
  ['stays a stranger', 'speaker_1'],
  ['stays the user who was known as such', 'you'],
])('whoever talks most in a room %s', async (_name, speaker) => {
  const inRoom = (timestamp: number, ...who: [string, string?]) => ({
    ...live(START + timestamp * 1000, ...who),
    source: 'mic',
  });
  const { read, run } = await meeting([
    inRoom(1, 'speaker_0', 'Thomas'),
    inRoom(6, speaker),
    // The pass passes over this answer
    inRoom(10.5, 'speaker_0', 'Thomas'),
  ]);
  const onMicrophone = <Heard>(wav: string, heard: Heard[]) => (wav.endsWith('mic.wav') ? heard : []);
  await run({
    transcribe: async (_engine, wav) => ({
      words: onMicrophone(wav, [...spoken('Why?', 1), ...spoken('Because', 7)]),
    }),
    diarize: async (_id, wav) => ({
      segments: onMicrophone(wav, [
        { start: 0, end: 5, speaker: 'speaker_0' },
        { start: 5, end: 12, speaker: 'speaker_1' },
      ]),
    }),
  });
  // The last line survives from before the pass, as no new words were heard at its place.
  expect(read()).toEqual(['1.0 Thomas: Why?', `7.0 ${speaker}: Because`, '10.5 Thomas: Live']);
});

test('a call that a crash cut short becomes a meeting', async () => {
  const { id, run } = await meeting();
  bed.database.notes.updateNote(id, { note_type: 'personal' });
  await run();
  expect(bed.database.notes.getNote(id)?.note_type).toBe('meeting');
});

// Here the stored words rank too high for a pass by itself to replace. Where the text has a hole,
// what nobody wrote down is added at second 5, while the live line stays.
test.each([
  ['a provider', { by: 'deepgram-realtime', isWhole: true }, ['0.3 Dana: Live']],
  [
    'a provider that was away for a time',
    { by: 'deepgram-realtime', isWhole: false },
    ['0.3 Dana: Live', '5.0 you: Mine chat chat chat'],
  ],
  ['a better model', { by: 'nvidia:parakeet-tdt-0.6b-v3', isWhole: true }, ['0.3 Dana: Live']],
])('a pass leaves the words of %s', async (_writer, text, lines) => {
  const { id, archive, read, request, run } = await meeting(
    [live(START + 300, 'speaker_0', 'Dana')],
    chat(3),
    text,
  );
  await run();
  // The writer stays on record even where words were added, and the text now counts as whole, so
  // the same hole does not call for another pass.
  expect([read(), archive.read(id)?.sessions[0]?.text]).toEqual([lines, { by: text.by, isWhole: true }]);
  // A request that asks for the words is allowed to write over them, whoever they came from.
  // Dana's name is carried over to the new line.
  request({});
  await run();
  expect(read()[0]).toBe('0.2 Dana: First');
});

test.each([
  ['during its work', 1],
  ['while the texts are joined', 2],
])('no pass by itself writes over what the user has written %s', async (_when, look) => {
  // `textEdited` is what protects the line: the words of the recording itself may be replaced
  // here, but not those a user has corrected.
  const edited = { ...live(START + 300, 'speaker_0'), text: 'Last', textEdited: true };
  const { read, lines, write, run } = await meeting([live(START + 300, 'speaker_0')]);
  let looks = 0;
  // The note was read just before
  const isNoteRecording = () => {
    // The pass asks about a running recording more than once, and the user's edit is slipped in at
    // the chosen look, after the note was read.
    if (++looks === look) write([edited]);
    return false;
  };
  await run({ isNoteRecording });
  expect([read()[0], lines()[0]?.textEdited]).toEqual(['0.3 speaker_0: Last', true]);
});

test('a pass that took too long is not tried again by itself', async () => {
  const { id, archive, run } = await meeting();
  // 7,200,000 ms are two hours. The note must leave the list of unprocessed ones, or the same long
  // attempt would start over.
  const transcribe = () => Promise.reject(new TimeLimitError('whisper-server', 7_200_000));
  expect([await run({ transcribe }), archive.isUnprocessed(id)]).toEqual([{ skipped: 'too-slow' }, false]);
});

test('a resumed note keeps the order, times and names of both recordings', async () => {
  const { lines, read, write, record, run } = await meeting([live(START + 300, 'speaker_0', 'Dana')]);
  await run();
  // Adds a live line in epoch milliseconds to lines the first pass left in seconds. It lies 3.4
  // seconds into the second recording, close to 'Second' at 603.5, which is how that voice becomes
  // Sam.
  write([...lines(), live(START + 603_400, 'speaker_2', 'Sam')]);
  await record(START + 600_000);
  await run();

  // Times of the second recording are moved by 600 seconds. Its first voice gets the unused
  // `speaker_3`, as a cluster of one recording says nothing about those of another.
  expect(read()).toEqual([
    ...['0.2 Dana: First', '3.5 speaker_1: Second', '5.0 you: Mine'],
    ...['600.2 speaker_3: First', '603.5 Sam: Second', '605.0 you: Mine'],
  ]);
});

test('what is not redone comes from the cache, unless the count of people has changed', async () => {
  const { id, archive, calls, request, run } = await meeting();
  await run({ defaultEngineId: 'whisper:base' });
  const callsFor = async (wanted: object) => {
    // Emptied in place, since `transcribe` and `diarize` go on pushing to this very array.
    calls.length = 0;
    request(wanted);
    await run();
    return calls;
  };
  // Four people make 3 voices on the call, as the user is not among them. The microphone gets no
  // count, because during a call it may also pick up the loudspeakers.
  expect(await callsFor({ redo: { speakers: true }, numSpeakers: 4 })).toEqual([
    '3 voices system.wav',
    'null voices mic.wav',
  ]);
  // The default engine of this run is another one, but the words came from the cache, so the
  // engine that made them stays on record.
  expect(archive.read(id)?.pipeline).toMatchObject({ engineId: 'whisper:base', numSpeakers: 4 });
  // No diarizer is called: the request names no count, so the 4 from before still holds and the
  // cached turns fit.
  expect(await callsFor({ redo: { words: true } })).toEqual([
    'whisper:base system.wav',
    'whisper:base mic.wav',
  ]);
  // An explicit null differs from a count left out. It takes back the 4, so the turns are found
  // anew although only words were asked for.
  expect(await callsFor({ redo: { words: true }, numSpeakers: null })).toContain('null voices system.wav');
  expect(archive.read(id)?.pendingRequest).toBeUndefined();
});

test('a pass that stepped aside goes on with what it had finished', async () => {
  const { needs, calls, told, run } = await meeting();
  const resumesFrom = new Date().toISOString();
  const cancel = new AbortController();
  // Aborts as soon as the microphone is reported, when the words and voices of the call are
  // already in the cache.
  const onProgress: JobNeeds['onProgress'] = ({ track }) => track === 'mic' && cancel.abort();
  await expect(run({ signal: cancel.signal, onProgress })).rejects.toThrow('Cancelled');
  calls.length = 0;
  await run({ ...needs, resumesFrom });

  // Nothing of the call's track is repeated. The pass that was cancelled has told nobody anything,
  // so the announcements below are those of the second run alone.
  expect(calls).toEqual([`${FLUID_ENGINE_ID} mic.wav`, 'null voices mic.wav']);
  expect(told).toEqual(['updated', 'success']);
});

test('a pass that is broken off within a track hears on from there', async () => {
  const { run } = await meeting();
  const asked: string[] = [];
  const known: number[] = [];
  const transcribe =
    (hears: number): JobNeeds['transcribe'] =>
    async (_engineId, wav, { piecesOf }) => {
      const pieces = piecesOf?.('whisper:base en');
      asked.push(basename(wav));
      known.push(pieces?.known.length ?? 0);
      // Stands for an engine that stores pieces as it goes and is then stopped: two in the first
      // run, one more in the second, none in the later ones.
      for (let piece = 0; piece < hears; piece++)
        pieces?.add({ start: piece, end: piece + 1, words: spoken('Mine', 0) });
      if (hears > 0) throw new Error('Cancelled');
      return { words: spoken('Mine', 5) };
    };
  await expect(run({ transcribe: transcribe(2) })).rejects.toThrow('Cancelled');
  await expect(run({ transcribe: transcribe(1) })).rejects.toThrow('Cancelled');
  await run({ transcribe: transcribe(0) });
  await run({ transcribe: transcribe(0) });
  expect(asked.slice(0, 4)).toEqual(['system.wav', 'system.wav', 'system.wav', 'mic.wav']);
  // The call's track finds 0, then 2, then 3 pieces, and is finished in the third run, where the
  // microphone begins with 0. The last two zeros are the fourth run: pieces are forgotten once a
  // track has been heard to its end.
  expect(known).toEqual([0, 2, 3, 0, 0, 0]);
});

test('a default engine that is gone gives way to the built-in one; one that the user named does not', async () => {
  const { calls, request, run } = await meeting();
  await run({ defaultEngineId: 'whisper:small' });
  request({ engineId: 'whisper:small' });
  await run();
  // The pattern wants a colon before 'system', which engine ids have and the entries of the
  // diarizer do not.
  expect(calls.filter((call) => /:.*system/.test(call))).toEqual([
    `${FLUID_ENGINE_ID} system.wav`,
    'whisper:small system.wav',
  ]);
});

test('a diarizer that fails costs the speakers and not the words', async () => {
  const { read, run } = await meeting();
  await run({ diarize: () => Promise.reject(new Error('No model')) });
  // Without turns nothing separates the two words on the call, so they end up in one line with no
  // speaker. The microphone's line is still the user's.
  expect(read()).toEqual(['0.2 undefined: First Second', '5.0 you: Mine']);
});

type Meeting = Awaited<ReturnType<typeof meeting>>;

/**
 * Archives another recording while the engine is at work, so the pass finishes with audio that is
 * no longer all there is. An empty `said` leaves it without words too.
 */
const runAsAnotherArrives = ({ run, record }: Meeting, said: string) =>
  run({ transcribe: () => record(START + 600_000).then(() => ({ words: said ? spoken(said, 5) : [] })) });

// The last column tells whether the note stays on the list for another pass. It does where a
// recording got in the way, as that passes, but not where the audio itself gives no more.
test.each<[string, (note: Meeting) => Promise<unknown>, string, boolean]>([
  [
    'a microphone that broke off',
    (note) => note.record(START + 60_000, 6).then(() => note.run()),
    'mic-coverage',
    false,
  ],
  ['no words in the audio', (note) => note.run({ transcribe: async () => ({}) }), 'no-words', false],
  [
    'a recording that began meanwhile',
    (note) => note.run({ isNoteRecording: () => note.calls.length > 0 }),
    'recording',
    true,
  ],
  ['a recording that arrived meanwhile', (note) => runAsAnotherArrives(note, 'Mine'), 'recording', true],
  ['one that arrived as no words were found', (note) => runAsAnotherArrives(note, ''), 'recording', true],
])('%s leaves the transcript as it is', async (_name, act, skipped, isTriedAgain) => {
  const note = await meeting([live(START, 'speaker_0')]);
  expect(await act(note)).toEqual({ skipped });
  expect([note.lines(), note.archive.unprocessedNoteIds().length > 0]).toEqual([
    [live(START, 'speaker_0')],
    isTriedAgain,
  ]);
});

test('a microphone that broke off adds the words that nobody has written down, and replaces none', async () => {
  // `isWhole: false` makes the difference to the broken-off microphone above, where the text was
  // whole and the pass was skipped. With a hole the pass runs, but keeps each line that exists.
  const text = { by: 'whisper:base', isWhole: false };
  const { lines, record, run } = await meeting([live(START + 300, 'speaker_0')], '', text);
  await record(START + 60_000, 6);
  await run();
  expect(lines().map((line) => line.text)).toEqual(['Live', 'First', 'Second', 'Mine']);
});

// The first line is an epoch stamp an hour before the recording, the second is already in seconds
// and ends at 60. Either way the timeline has to begin that much earlier than START, 3600 or 60
// seconds.
test.each([
  ['as they were heard', live(START - 3_600_000, 'speaker_0'), 3600, [4, 4]],
  ['as a pass wrote them', { ...live(3, 'speaker_0', 'Dana'), endTimestamp: 60 }, 60, [3, 6]],
])(
  'lines of a recording whose audio is not here, %s, come first, and no pass by itself takes them away',
  async (_name, line, seconds, counts) => {
    const { id, archive, lines, read, record, request, run } = await meeting([line]);
    expect(timelineOrigin(archive.read(id))).toBe(START - seconds * 1000);
    expect([await run(), lines()]).toEqual([{ skipped: 'lines-without-audio' }, [line]]);
    request({});
    await run();
    const afterRequest = read().length;
    await record(START + 3_600_000);
    await run();
    // Counted after the requested pass and again after one more recording with a pass by itself.
    // With 4 and 4 that last pass added nothing; with 3 and 6 it added three lines.
    expect([afterRequest, read().length]).toEqual(counts);
  },
);

test('what another device adds to the meeting during a pass stays as it is', async () => {
  const { lines, needs, run, write } = await meeting();
  // Ten minutes after the start, far beyond the two minutes by which a line may lie outside of its
  // recording, so it counts as having no audio here.
  const added = [live(START + 600_000, 'speaker_0', 'Bea')];
  const transcribe: JobNeeds['transcribe'] = (...asked) => {
    write(added);
    return needs.transcribe(...asked);
  };
  expect([await run({ transcribe }), lines()]).toEqual([{ skipped: 'lines-without-audio' }, added]);
});

test('what another device has recorded soon after keeps its speakers', async () => {
  // Seconds 40 and 50 lie after the 12 seconds of audio but within the two minutes of slack. The
  // pass therefore runs, and has to leave these lines and their speakers alone, even `speaker_2`,
  // a number it might give to a voice of its own.
  const { read, run } = await meeting([
    live(START + 300, 'speaker_0', 'Dana'),
    { ...live(START + 40_000, 'speaker_1', 'Sam'), text: 'Let us go on over here, then' },
    { ...live(START + 50_000, 'speaker_2'), text: 'That is a much better place' },
  ]);
  await run();
  expect(read().slice(-2)).toEqual([
    '40.0 Sam: Let us go on over here, then',
    '50.0 speaker_2: That is a much better place',
  ]);
});

test('what another device records after a pass counts from the beginning of the meeting, too', async () => {
  const { id, run } = await meeting();
  await run();
  // A second archive with its own folder on the same database plays the other device: it has none
  // of the first one's audio, and still has to count from START.
  const other = openMeetingAudio({ userData: scratchFolder(), database: bed.database });
  await other.archive(id, { system: rawTrack(tones(12, [[0, 4]]), START + 3_600_000) });
  expect(timelineOrigin(other.read(id))).toBe(START);
});

test('a correction from a device that still had the lines from before a pass calls for another one, which keeps it', async () => {
  const { id, archive, read, write, run } = await meeting([live(START + 300, 'speaker_0')]);
  const isUndone = () => {
    const [note, meta] = [bed.database.notes.getNote(id), archive.read(id)];
    return note && meta && wasPassUndone(note, meta);
  };
  // The elements are evaluated in order, so the pass runs between the two looks; its own result is
  // skipped. Before it no pass is on record, and after it the lines are in seconds, so neither
  // look finds a correction.
  const [before, , after] = [isUndone(), await run(), isUndone()];
  write([live(START + 3_600_000, 'speaker_0')]);
  const withOthersRecording = isUndone();
  // A minute after START is within the slack, but outside of the 12 seconds that were recorded. At
  // least one line has to lie within the sound itself before the pass counts as undone.
  write([live(3, 'speaker_0'), live(START + 60_000, 'speaker_0')]);
  const withOneSoonAfter = isUndone();
  write([{ ...live(START + 300, 'speaker_0'), text: 'Thirst', textEdited: true }]);
  expect([before, after, withOthersRecording, withOneSoonAfter, isUndone()]).toEqual([
    ...[false, false, false, false],
    true,
  ]);
  await run();
  expect(read().map((line) => line.split(': ')[1])).toEqual(['Thirst', 'Second', 'Mine']);
});

test('a goodbye after the call stays in the note', async () => {
  // The call ends at second 4 and 24 words follow from 8 on. One word more, as in the tests below,
  // makes a note of its own.
  const { read, run } = await meeting([], chat(24), undefined, START + 4000);
  expect(await run()).toMatchObject({ afterCall: 0, splitNoteId: null });
  expect(read().at(-1)).toBe(`8.0 you: ${chat(24)}`);
});

test('whoever talks on while the others only listen keeps one note', async () => {
  // No end of the call is given, so even 40 words are no talk after it, and they join 'Mine' in
  // one line.
  const { read, run } = await meeting([], chat(40));
  expect(await run()).toMatchObject({ afterCall: 0, splitNoteId: null });
  expect(read().at(-1)).toBe(`5.0 you: Mine ${chat(40)}`);
});

test('a talk after the call becomes a note with its own audio, once, and that of a later recording is not lost', async () => {
  const { id, archive, read, told, record, request, run } = await meeting(
    [],
    chat(25),
    undefined,
    START + 4000,
  );
  // Relies on the split note being the next one saved after the meeting.
  const splitId = id + 1;
  expect(await run()).toEqual({ call: 3, afterCall: 1, splitNoteId: splitId });
  expect(told).toEqual(['updated', `added, with ${splitId} on record`, 'success']);
  expect(bed.database.notes.getNote(splitId)).toMatchObject({
    title: 'Planning (after the call)',
    auto_title: 'Planning (after the call)',
    note_type: 'personal',
    created_at: '2027-01-15 08:00:06',
  });
  // The new note starts at second 6 of the recording, hence 08:00:06 above, so words from second 8
  // are at about 2.0 in it, and 6 of the 12 seconds of audio are left.
  expect(read(splitId)).toEqual([expect.stringMatching(/^(1\.9|2\.0) you: chat/)]);
  expect(archive.read(splitId)?.sessions[0]?.tracks.mic?.durationSeconds).toBeCloseTo(6, 0);

  request({});
  expect(await run()).toEqual({ call: 3, afterCall: 0, splitNoteId: null });
  await record(START + 600_000);
  expect(await run()).toMatchObject({ splitNoteId: null });
  // The note has been split once already, so the talk after the later recording stays in the
  // meeting, at 600 + 8 seconds.
  expect(read().at(-1)).toBe(`608.0 you: ${chat(25)}`);
});

test('a talk after the call comes back into the meeting when its own note was deleted', async () => {
  const { id, read, request, run } = await meeting([], chat(25), undefined, START + 4000);
  await run();
  // Marks the split note as deleted and leaves its row in place. The next pass must not go by the
  // recorded id alone, or these words would be in no note that the user can see.
  bed.database.sql('UPDATE notes SET deleted_at = updated_at WHERE id = ?').run(id + 1);
  request({});
  expect(await run()).toMatchObject({ splitNoteId: null });
  expect(read().at(-1)).toBe(`8.0 you: ${chat(25)}`);
});
