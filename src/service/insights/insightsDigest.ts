/*
 * Gathers what Insights shows for the week, month or year up to now. Notes and dictations are read
 * separately and both brought into the form of PlacedTalk, amounts of talk with a moment, so that
 * the same functions can sum them by day and by hour. The notes also yield the meetings, the
 * people in them, the fillers and the words to teach. buildInsightsDigest runs these steps one
 * after another and awaits endStep between them.
 */
import type { InsightsDigest, InsightsDigestRequest, InsightsRange } from '../../shared/bridge/home.ts';
import { groupBy } from '../../shared/groupBy.ts';
import { speakingMs, startOfWeek } from '../../shared/home/days.ts';
import { MONDAY } from '../../shared/home/formats.ts';
import { localDateKey } from '../../shared/insights/analytics.ts';
import { dateKeysBetween } from '../../shared/insights/analyticsSummary.ts';
import { isEpochStamp } from '../../shared/meetings/transcript/segmentFields.ts';
import { parseDbTimestamp } from '../../shared/storage/dbTimestamp.ts';
import { sumOf } from '../../shared/sumOf.ts';
import { turnTaker } from '../core/inTurns.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import { mergePeople } from '../transcripts/people.ts';
import { readSpeakerMappings } from '../transcripts/speakerMappings.ts';
import { speakersOf } from '../transcripts/voices.ts';
import type { NoteTalk, Talk } from './analyzeNote.ts';
import { knownPeople } from './knownPeople.ts';
import { type Meeting, meetingFigures, namePartners, rankPartners } from './meetingFigures.ts';
import { organisationNames, ownerNames } from './names.ts';
import { readNoteTalk } from './readNoteTalk.ts';
import { IS_RECORDED, madeAround, RECORDED_AT } from './recordedNotes.ts';
import { chooseWordsToTeach } from './wordsToTeach.ts';

interface InsightsOptions extends InsightsDigestRequest {
  selfEmails: readonly string[];
  dictionary: readonly string[];
  systemWords: ReadonlySet<string>;
  now?: Date;
}

interface NoteRow {
  id: number;
  note_type: string;
  created_at: string;
  participants: string | null;
  audio_duration_seconds: number | null;
}

/**
 * The moment is the start of the stretch of talk, and the whole amount is booked there.
 */
type PlacedTalk = Talk & { at: Date };

/**
 * ownTalk holds only what lies in the range, while the fields of NoteTalk still cover the whole
 * note. The meeting is null for notes of another type.
 */
interface NoteInRange extends NoteTalk {
  ownTalk: PlacedTalk[];
  meeting: Meeting | null;
}

/**
 * Each start is a local midnight. Only the week looks at weekStartsOn.
 */
const RANGE_STARTS: Readonly<Record<InsightsRange, (now: Date, weekStartsOn: number) => Date>> = {
  week: startOfWeek,
  month: (now) => new Date(now.getFullYear(), now.getMonth()),
  year: (now) => new Date(now.getFullYear(), 0),
};

/** Those that were made in the range, or in which the user spoke during it. Oldest first. */
async function readNotes(database: DatabaseManager, start: Date, end: Date): Promise<NoteInRange[]> {
  const endStep = turnTaker();
  // The SQL bounds only preselect; the exact test on the moments follows below, once the talk is
  // known.
  const rows = database
    .sql<NoteRow>(`
      SELECT id, note_type, created_at, participants, audio_duration_seconds FROM notes
      WHERE ${IS_RECORDED} AND ${RECORDED_AT} BETWEEN ? AND ? ORDER BY ${RECORDED_AT}, id`)
    .all(...madeAround(start, end));
  await endStep();
  const mappings = readSpeakerMappings(
    database,
    rows.map(({ id }) => id),
  );
  // Both ends belong to the range.
  const isInRange = (moment: Date) => moment >= start && moment <= end;
  // The longer of the two durations counts: a transcript of 120 seconds with 180 seconds of audio
  // gives 180. A missing audio duration counts as 0.
  const meetingOf = (note: NoteRow & NoteTalk): Meeting => ({
    ...note,
    spanSeconds: Math.max(note.spanSeconds, note.audio_duration_seconds ?? 0),
    speakers: speakersOf(note, mappings.get(note.id)),
  });
  return (await readNoteTalk(database, rows)).flatMap((note): NoteInRange[] => {
    // Without a creation time, talk that is stored as an offset cannot be placed, so the note is
    // left out.
    const createdAt = parseDbTimestamp(note.created_at);
    if (!createdAt) return [];
    // A quarter's stamp is either a moment of its own or milliseconds since the note was created.
    const ownTalk = note.quarters
      .map(([ms, talk]) => ({ ...talk, at: new Date(isEpochStamp(ms) ? ms : createdAt.getTime() + ms) }))
      .filter(({ at }) => isInRange(at));
    // A note from before the range stays if the user spoke in it during the range, and one made in
    // the range stays even if the user was silent.
    if (ownTalk.length === 0 && !isInRange(createdAt)) return [];
    return [{ ...note, ownTalk, meeting: note.note_type === 'meeting' ? meetingOf(note) : null }];
  });
}

/**
 * The talk feeds the days and the rhythm, the totals go into the digest as they are. coveredWords
 * is summed beside words, since not every dictation has a measured speaking time.
 */
function readDictations(database: DatabaseManager, start: Date, end: Date) {
  const quarters = database.counters
    .getQuarterHours(start, end)
    .map((quarter) => ({ ...quarter, spokenMs: quarter.spokenDurationMs }));
  return {
    talk: quarters.map(
      (quarter): PlacedTalk => ({
        at: new Date(quarter.start),
        words: quarter.words,
        seconds: speakingMs(quarter) / 1000,
      }),
    ),
    totals: {
      words: sumOf(quarters, ({ words }) => words),
      orvanes: sumOf(quarters, ({ dictations }) => dictations),
      spokenMs: sumOf(quarters, ({ spokenMs }) => spokenMs),
      coveredWords: sumOf(quarters, ({ coveredWords }) => coveredWords),
    },
  };
}

/**
 * The empty default serves the lookups by day and hour, which give undefined where nobody spoke.
 */
const countWords = (talk: readonly Talk[] = []): number => sumOf(talk, ({ words }) => words);
/**
 * Rounds once, after adding up, so that many short stretches do not each lose a fraction.
 */
const secondsOf = (talk: readonly Talk[] = []): number => Math.round(sumOf(talk, ({ seconds }) => seconds));
const byDay = (talk: readonly PlacedTalk[]) => groupBy(talk, ({ at }) => localDateKey(at));

/** Monday first. Talk counts whole in the hour in which it began. */
function rhythmOf(talk: readonly PlacedTalk[]): number[][] {
  // getDay has Sunday as 0, which becomes 6 here. Saturday at 23 o'clock is 5 * 24 + 23, cell 143.
  const cells = groupBy(talk, ({ at }) => ((at.getDay() + 6) % 7) * 24 + at.getHours());
  return Array.from({ length: 7 }, (_, day) =>
    Array.from({ length: 24 }, (_, hour) => secondsOf(cells.get(day * 24 + hour))),
  );
}

/**
 * Adds up the counts of each phrase over whole notes, also where only part of a note's talk lies
 * in the range.
 */
function fillersOf(notes: readonly NoteTalk[]): InsightsDigest['fillers'] {
  const byPhrase = groupBy(
    notes.flatMap(({ fillers }) => fillers),
    ([phrase]) => phrase,
  );
  return [...byPhrase]
    .map(([phrase, counts]) => ({ phrase, count: sumOf(counts, ([, count]) => count) }))
    .sort((a, b) => b.count - a.count);
}

function peopleAndWords(database: DatabaseManager, notes: readonly NoteInRange[], options: InsightsOptions) {
  const { selfEmails, dictionary, systemWords } = options;
  const meetings = notes.flatMap(({ meeting }) => meeting ?? []);
  const known = knownPeople(database);
  const people = mergePeople(meetings, selfEmails);
  // Comes before the words are chosen, because the names found here are among those passed on as
  // known.
  const partners = namePartners(people, known.nameByEmail);
  const addresses = [
    ...selfEmails,
    ...people.flatMap(({ email }) => email ?? []),
    ...known.nameByEmail.keys(),
  ];
  // "Mara Lind" is passed on as "mara" and "lind", since words are compared one at a time and in
  // lower case.
  const partnerNames = partners.flatMap(({ name }) => name?.toLowerCase().split(/\s+/) ?? []);
  return {
    meetings: meetingFigures(meetings),
    people: rankPartners(partners, meetings),
    ...chooseWordsToTeach(notes, {
      dictionary: new Set(dictionary.map((word) => word.toLowerCase())),
      names: new Set([...known.names, ...partnerNames]),
      system: systemWords,
      targets: [...ownerNames(selfEmails, known.ownerImported), ...organisationNames(addresses)],
    }),
  };
}

/** The week, month or year so far. */
export async function buildInsightsDigest(
  database: DatabaseManager,
  options: InsightsOptions,
): Promise<InsightsDigest> {
  const { now = new Date(), weekStartsOn } = options;
  // A missing or unknown range means the month. hasOwn keeps inherited keys such as "toString"
  // from passing as one.
  const range = options.range && Object.hasOwn(RANGE_STARTS, options.range) ? options.range : 'month';
  // 0 is a valid first day, so the test is for an integer and not for a truthy value.
  const start = RANGE_STARTS[range](now, Number.isInteger(weekStartsOn) ? Number(weekStartsOn) : MONDAY);
  const endStep = turnTaker();
  const notes = await readNotes(database, start, now);
  await endStep();
  const ownTalk = notes.flatMap((note) => note.ownTalk);
  const dictations = readDictations(database, start, now);
  await endStep();
  const ofOthers = peopleAndWords(database, notes, options);
  await endStep();
  const [said, dictated] = [byDay(ownTalk), byDay(dictations.talk)];
  // The days come from the calendar and not from the talk, so a day without any still appears,
  // with zeros.
  return {
    range,
    start: start.toISOString(),
    end: now.toISOString(),
    you: { words: countWords(ownTalk), seconds: secondsOf(ownTalk) },
    dictation: dictations.totals,
    days: dateKeysBetween(start, now).map((date) => ({
      date,
      youWords: countWords(said.get(date)),
      dictationWords: countWords(dictated.get(date)),
    })),
    rhythm: rhythmOf([...ownTalk, ...dictations.talk]),
    fillers: fillersOf(notes),
    ...ofOthers,
  };
}
