/*
 * Runs the two digests, the kept note talk and the counter rebuild against a test database, and
 * checks the language rules and the sound codes directly. The helpers dictate and record put in
 * the input, and the digests are built for the fixed moment NOW. Hours and days in the
 * expectations are those of Berlin, while the created_at values are in UTC. The order of steps
 * inside a test matters, since several change the stored data between two readings to see what is
 * counted again, kept or dropped.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localDateKey } from '../../shared/insights/analytics.ts';
import { silentLogger } from '../../shared/logger.ts';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import { createCounterRebuild } from '../storage/insights/counterRebuild.ts';
import { storageTestBed } from '../storage/testing/storageTestBed.ts';
import { NoteCache } from '../transcripts/noteCache.ts';
import { analyzeNote } from './analyzeNote.ts';
import { buildHomeDigest } from './homeDigest.ts';
import { buildInsightsDigest } from './insightsDigest.ts';
import { soundex } from './names.ts';
import { readNoteTalk } from './readNoteTalk.ts';

const bed = storageTestBed();
// Day keys and hours come from the local time zone, so without a fixed one the expected figures
// would depend on the machine.
beforeEach(() => void vi.stubEnv('TZ', 'Europe/Berlin'));
afterEach(() => void vi.unstubAllEnvs());

/** A Sunday of 23 hours: the clocks went forward at two in the morning. */
const NOW = new Date('2024-03-31T23:30:00+02:00');

/**
 * The moment doubles as the event's id, so each call in a test needs a different one. A null
 * duration stands for a dictation whose speaking time was not measured.
 */
function dictate(at: string, wordCount: number, spokenDurationMs: number | null = null): void {
  const moment = new Date(at);
  const event = { eventId: at, occurredAt: moment.toISOString(), localDate: localDateKey(moment) };
  bed.database.counters.recordAnalyticsEvent({ ...event, wordCount, spokenDurationMs, mode: 'local' });
}

/**
 * Writes the row with plain SQL, which leaves the title and the audio duration unset; tests that
 * need more update the row afterwards. The time is in UTC: 07:50 on 31 March is 09:50 in Berlin.
 */
function record(type: string, createdAt: string, lines: object[], participants: object[] = []): void {
  bed.database
    .sql('INSERT INTO notes (note_type, created_at, transcript, participants) VALUES (?, ?, ?, ?)')
    .run(type, createdAt, JSON.stringify(lines), JSON.stringify(participants));
}

test('Home and Insights agree on a week in which the clocks change', async () => {
  // One minute before the week begins, so these 999 words may not turn up in a total. The next
  // dictation falls ten seconds into Monday.
  dictate('2024-03-24T23:59:00+01:00', 999);
  dictate('2024-03-25T00:00:10+01:00', 150);
  // This and the next dictation are only 20 minutes apart, on either side of the hour that the
  // clocks skip. Together with Monday's they make 240 words, of which 90 have a measured duration,
  // 30 seconds in all.
  dictate('2024-03-31T01:50:00+01:00', 30, 10_000);
  dictate('2024-03-31T03:10:00+02:00', 60, 20_000);
  // In UTC this is 22:50, twenty minutes before the note's created_at, which is already Sunday in
  // Berlin. The meeting must therefore land on Saturday, by its transcript and not by its row.
  const start = Date.parse('2024-03-30T23:50:00+01:00');
  const live = (source: string, from: number, to: number, text: string) => ({
    source,
    text,
    timestamp: start + from * 1000,
    endTimestamp: start + to * 1000,
  });
  // The user speaks for 30 of 120 seconds, which gives the share of 0.25. The participants are one
  // person stored twice, once by name and once by an address that spells it; merged, they make
  // this a meeting with Mara Lind that is counted once.
  record(
    'meeting',
    '2024-03-30 23:10:00',
    [live('mic', 0, 30, 'Um, ask Chloé, then Chloé, yes Chloé.'), live('system', 30, 120, 'Fine')],
    [{ displayName: 'Mara Lind' }, { email: 'mlind@north.test' }],
  );
  // These stamps are seconds from the note's creation, unlike the epoch milliseconds above. The
  // line begins at 10:06:40 in Berlin, hence hour 10 in the rhythm, and its end at 1300 seconds
  // gives the day 1,300,000 ms.
  record('personal', '2024-03-31 07:50:00', [
    { speaker: 'you', text: 'two words', timestamp: 1000, endTimestamp: 1300 },
  ]);
  bed.database.sql("UPDATE notes SET content = '# Two oaks' WHERE note_type = 'personal'").run();
  // Nobody spoke in the last minute
  bed.database.sql("UPDATE notes SET audio_duration_seconds = 180 WHERE note_type = 'meeting'").run();
  // The newest of the three notes, yet neither digest may count it and the list of notes passes
  // over it.
  record('upload', '2024-03-31 08:00:00', [{ speaker: 'you', text: 'not counted', timestamp: 0 }]);
  const sources = { database: bed.database, noteCache: new NoteCache(bed.database) };

  const home = await buildHomeDigest(sources, { weekStartsOn: 1, notesLimit: 1 }, NOW);
  // The meeting lasts 180 seconds by its audio although the transcript ends at 120. Sunday's 90
  // words are 30 and 60, without the 150 of Monday.
  expect(home.days.map((day) => [day.date, day.words, day.meetings, day.recordings, day.meetingMs])).toEqual([
    ['2024-03-25', 150, 0, 0, 0],
    ...[26, 27, 28, 29].map((day) => [`2024-03-${day}`, 0, 0, 0, 0]),
    ['2024-03-30', 0, 1, 0, 180_000],
    ['2024-03-31', 90, 0, 1, 1_300_000],
  ]);
  expect(home).toMatchObject({
    ticks: [{ id: null, words: 30 }, { words: 60 }],
    notes: [{ title: 'Two oaks', preview: 'two words' }],
    hasMoreNotes: true,
  });

  const week = await buildInsightsDigest(bed.database, {
    range: 'week',
    now: NOW,
    selfEmails: [],
    dictionary: [],
    systemWords: new Set(),
  });
  // The nine words are seven from the meeting and two from the personal note. Dictated words are
  // kept apart from these.
  expect(week).toMatchObject({
    you: { words: 9, seconds: 150 },
    dictation: { words: 240, orvanes: 3, spokenMs: 30_000, coveredWords: 90 },
    fillers: [{ phrase: 'um', count: 1 }],
    people: [{ name: 'Mara Lind', email: 'mlind@north.test', meetings: 1, seconds: 180 }],
    newWords: [{ word: 'Chloé', count: 3, notes: 1 }],
    meetings: { count: 1, seconds: 180, oneOnOne: { count: 1, youShare: 0.25 } },
  });
  // Both digests must assign dictations to the same local days, also across the change of clocks.
  expect(week.days.map(({ dictationWords }) => dictationWords)).toEqual(home.days.map(({ words }) => words));
  const talk = week.rhythm.flatMap((hours, day) =>
    hours.flatMap((seconds, hour) => (seconds ? [[day, hour, seconds]] : [])),
  );
  // Each entry is a day counted from Monday as 0, an hour and its seconds. Monday's 150 words have
  // no measured time and stand for 60 seconds. Nothing can fall in hour 2 on Sunday, which that
  // day does not have.
  expect(talk).toEqual([
    [0, 0, 60],
    [5, 23, 30],
    [6, 1, 10],
    [6, 3, 20],
    [6, 10, 120],
  ]);
});

test('the days before a meeting was resumed are no part of its time', async () => {
  const line = (seconds: number) => ({
    source: 'mic',
    text: 'So',
    timestamp: seconds,
    endTimestamp: seconds + 60,
  });
  // Two lines of 60 seconds, a day apart: the meeting must last 120 seconds, not the 86,460 from
  // the first start to the last end.
  record('meeting', '2024-03-29 09:00:00', [line(0), line(86_400)]);
  const sources = { database: bed.database, noteCache: new NoteCache(bed.database) };
  const home = await buildHomeDigest(sources, { weekStartsOn: 1, notesLimit: 1 }, NOW);
  const options = {
    range: 'week',
    now: NOW,
    selfEmails: [],
    dictionary: [],
    systemWords: new Set<string>(),
  } as const;
  const { meetings } = await buildInsightsDigest(bed.database, options);
  expect([Math.max(...home.days.map(({ meetingMs }) => meetingMs)), meetings.seconds]).toEqual([
    120_000, 120,
  ]);
});

test('what is kept of a transcript goes when that changes, also to one of the same size, and with its note', async () => {
  const line = (text: string) => [{ speaker: 'you', text, timestamp: 0 }];
  // With no range given the digest covers the month, which takes in 20 March.
  const options = { now: NOW, selfEmails: [], dictionary: [], systemWords: new Set<string>() };
  const newWords = async () =>
    (await buildInsightsDigest(bed.database, options)).newWords.map(({ word }) => word);
  record('personal', '2024-03-20 10:00:00', line('Ask Oak, Oak, Oak, or Elm.'));
  // The second call can answer from what the first one kept and must find the same. Elm is said
  // only once and is not offered.
  expect([await newWords(), await newWords()]).toEqual([['Oak'], ['Oak']]);
  // Both texts have the same length, so a comparison by size would miss the change. The lower-case
  // "oak" now shows the word to be an ordinary one.
  bed.database.sql('UPDATE notes SET transcript = ?').run(JSON.stringify(line('Ask Oak, Oak, Oak, or oak.')));
  expect(await newWords()).toEqual([]);
  bed.database.sql('DELETE FROM notes').run();
  expect(bed.database.sql('SELECT * FROM note_talk').all()).toEqual([]);
});

test('of a transcript that changes while it is read, nothing is kept', async () => {
  record('personal', '2024-03-20 10:00:00', [{ speaker: 'you', text: 'Early.', timestamp: 0 }]);
  // Not awaited yet: the call has already read the old transcript by the time it returns its
  // promise, so the update below lands in the middle of the reading.
  const reading = readNoteTalk(bed.database, bed.database.sql<{ id: number }>('SELECT id FROM notes').all());
  bed.database.sql("UPDATE notes SET transcript = '[]'").run();
  // The caller still gets the talk of the old text, one word. Only the storing is refused, because
  // the transcript no longer equals the one that was read.
  expect(await reading).toMatchObject([{ quarters: [[0, { words: 1 }]] }]);
  expect(bed.database.sql('SELECT * FROM note_talk').all()).toEqual([]);
});

test('the history is counted once, only while it is kept, and not again after it was cleared', async () => {
  const { history, counters, analyticsHistory } = bed.database;
  let isKept = false;
  const rebuild = createCounterRebuild({
    history: analyticsHistory,
    // Asked through a function, so that changing isKept below takes effect on the same rebuild.
    isHistoryKept: () => isKept,
    push: fakeHub().hub.push,
    logger: silentLogger,
  });
  const wordsAfterRebuild = () => rebuild().then(() => counters.getAnalyticsSummary().totalWords);
  // Saved first and without text, so it adds nothing until it is completed further down.
  const failed = history.saveTranscription('', null, { status: 'failed' });
  for (let count = 0; count < 300; count++) history.saveTranscription('Tidy.', 'two words');
  expect(await wordsAfterRebuild()).toBe(0);
  isKept = true;
  // 300 entries of two words each.
  expect(await wordsAfterRebuild()).toBe(600);
  history.completeTranscription(failed.id, {
    text: 'heard at last',
    rawText: null,
    provider: 'local',
    model: null,
  });
  // Only the three words of the completed entry are added; counting the history a second time
  // would have doubled the 600.
  expect(await wordsAfterRebuild()).toBe(603);
  history.clearTranscriptions();
  // This dictation and the entry after it arrive after the clearing but are dated 2024, and
  // neither may bring the total above 0.
  dictate('2024-03-25T10:00:00Z', 5);
  history.saveTranscription('Still under way', null, { analyticsOccurredAt: '2024-03-25T10:00:00Z' });
  expect(await wordsAfterRebuild()).toBe(0);
});

/** What Insights finds in a meeting of this one line: its words, its fillers and the words that may be names. */
async function judged(text: string) {
  const transcript = JSON.stringify([{ speaker: 'you', text, timestamp: 0 }]);
  const { quarters, fillers, capital } = await analyzeNote(transcript, async () => undefined);
  // Only the first quarter hour is looked at, which is enough for a single line at 0.
  return [quarters[0]?.[1].words, fillers.map(([phrase]) => phrase), capital.map(({ word }) => word)];
}

// Each row gives the number of words, the fillers and the possible names. The pairs are chosen to
// mislead: "like" and "kind of" are fillers in the first sentence but not in the second, and "um"
// is an ordinary word in German and Portuguese.
test.each([
  ["So, like, it's kind of late, you know, Chloé.", [9, ['like', 'you know', 'kind of'], ['Chloé']]],
  ["I'd like it. What kind of car, do you know?", [10, [], []]],
  ['Ähm, wir brauchen den Vertrag, um neun Uhr, weißt du?', [10, ['ähm', 'weißt du'], []]],
  ['Você tem um carro, né, e o Bruno tem um plano.', [11, ['né'], ['Bruno']]],
  ['On se voit demain, euh, avec Chloé.', [7, ['euh'], ['Chloé']]],
  ['えーと、明日の会議は十時からです。', [8, ['えーと'], []]],
  ['嗯，我们明天开会。', [4, ['嗯'], []]],
])('what is said in "%s" is judged in its language', async (text, found) =>
  expect(await judged(text)).toEqual(found),
);

// In Ashcraft the H is passed over, so S and C, both 2, count once: A261. In Tymczak the A parts Z
// from K, so the 2 is repeated. Lee is filled up with zeros, and a text without letters has no
// code.
test('names that sound alike share a code', () =>
  expect(['Rupert', 'Ashcraft', 'Tymczak', 'Pfister', 'Lee', '7'].map(soundex)).toEqual([
    'R163',
    'A261',
    'T522',
    'P236',
    'L000',
    '',
  ]));
