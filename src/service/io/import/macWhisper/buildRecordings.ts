/*
 * Builds one list of recordings from the loosely typed rows of a library database. Meetings, voice
 * memos and plain files each have their own builder, and all three share the lookups that
 * transcriptions sets up once for line counts and speaker names. A meeting or memo may have
 * several sessions, of which the best one supplies the facts, while an unowned session becomes a
 * recording by itself. Odd or missing values turn into defaults or null along the way, so a
 * recording can lack dates, media or a session.
 */
import { groupBy } from '../../../../shared/groupBy.ts';
import { type Fields, textOf, textOrNull } from '../../../../shared/looseJson.ts';
import type { LibraryRows } from './library.ts';
import { largerFirst, type MediaRow, type Recording } from './libraryItem.ts';
import { cleanTitle, finiteOr, hexId, isDate, parseGrdbDate, secondsOf } from './libraryValues.ts';

/**
 * Labels that tell nobody apart, such as "Speaker 2" or "Me". The empty alternative at the end
 * also drops blank names.
 */
const NO_NAME = /^(speaker \d+|you|me|microphone|)$/i;
const LONGEST_NAME = 80;

/**
 * Both kinds are built alike and differ only in table, owner column and track types. The prefix
 * keeps their keys apart where ids of the two tables coincide.
 */
const MEETING_KINDS = [
  {
    prefix: 'meeting',
    table: 'meetings',
    owner: 'recordedMeetingID',
    system: 'meetingAppAudio',
    mic: 'meetingMicAudio',
  },
  {
    prefix: 'system',
    table: 'systemRecordings',
    owner: 'systemAudioRecordingID',
    system: 'systemAppAudio',
    mic: 'systemMicAudio',
  },
] as const;

/** Finds the rows whose column holds an id. */
function indexBy(rows: readonly Fields[], column: string): (id: unknown) => Fields[] {
  const groups = groupBy(rows, (row) => hexId(row[column]));
  // Rows without an id all land under the empty string. Removing that group keeps a lookup with a
  // missing id from finding every one of them.
  groups.delete('');
  return (id) => groups.get(hexId(id)) ?? [];
}

const mediaOf = (row: Fields | undefined): MediaRow | null =>
  row ? { filename: row.filename, extension: textOf(row.fileExtension) } : null;

/** A recording's date is the moment it stopped; only an imported file's is its start. */
function timesOf(date: unknown, duration: unknown, dateIs: 'start' | 'end') {
  // An unreadable date becomes NaN, which carries through the sums below, so start and end are
  // either both set or both null. A recording of 90 seconds that stopped at 1,000,000 ms started
  // at 910,000 ms.
  const [at, durationSeconds] = [parseGrdbDate(date) ?? Number.NaN, secondsOf(duration)];
  const length = Math.round(durationSeconds * 1000);
  const [startedAt, endedAt] = dateIs === 'start' ? [at, at + length] : [at - length, at];
  return {
    durationSeconds,
    ...(isDate(startedAt) && isDate(endedAt) ? { startedAt, endedAt } : { startedAt: null, endedAt: null }),
  };
}

function transcriptions({ lineCounts, speakerNames }: LibraryRows) {
  const [countsOf, namesOf] = [indexBy(lineCounts, 'sessionId'), indexBy(speakerNames, 'sessionID')];
  const lineCountOf = ({ id }: Fields) => finiteOr(countsOf(id)[0]?.n, 0);
  // Success comes first, then not being transcribed again, then having lines at all. The date
  // stands before the number of lines, so a newer session with few lines is preferred to an older
  // one with many.
  const bestFirst = largerFirst((session: Fields) => [
    Boolean(session.transcriptionDidSucceed),
    !session.isBeingRetranscribed,
    lineCountOf(session) > 0,
    parseGrdbDate(session.dateUpdated) ?? parseGrdbDate(session.dateCreated) ?? 0,
    lineCountOf(session),
  ]);
  // With no sessions this gives an empty object, so callers can read fields from it without a
  // check.
  return {
    best: (sessions: readonly Fields[]): Fields => sessions.toSorted(bestFirst)[0] ?? {},
    // The second argument is the row that holds the title and file name: the memo, or the session
    // itself for a file. Meetings pass none. A title chosen by the user goes before that row's
    // own.
    factsOf(session: Fields, { title, originalFilename }: Fields = {}) {
      // Names are cut before duplicates are removed, so two that differ only after 80 characters
      // become one.
      const names = namesOf(session.id).map(({ name }) => textOf(name).trim().slice(0, LONGEST_NAME));
      return {
        session: hexId(session.id),
        lineCount: lineCountOf(session),
        offsetSeconds: finiteOr(session.startTimeOffset, 0),
        titles: {
          user: cleanTitle(session.userChosenTitle) ?? cleanTitle(title),
          ai: cleanTitle(session.aiTitle),
          file: cleanTitle(originalFilename),
        },
        speakerNames: [...new Set(names.filter((name) => !NO_NAME.test(name)))].sort(),
        appName: null,
        micSpeakerId: null,
      };
    },
  };
}

type Transcriptions = ReturnType<typeof transcriptions>;

function meetingsOf(rows: LibraryRows, { best, factsOf }: Transcriptions, micSpeakerId: string | null) {
  return MEETING_KINDS.flatMap((meeting) => {
    const sessionsOf = indexBy(rows.sessions, meeting.owner);
    const tracksOf = indexBy(rows.media, meeting.owner);
    // The app name and microphone speaker are set after the facts are spread in, as those carry
    // null for both and would overwrite them. A missing track keeps its place in the media list,
    // with null.
    return rows[meeting.table].map(
      ({ id, date, duration, appName }): Recording => ({
        key: `${meeting.prefix}:${hexId(id)}`,
        kind: 'meeting',
        ...timesOf(date, duration, 'end'),
        ...factsOf(best(sessionsOf(id))),
        appName: textOrNull(appName)?.trim() ?? null,
        micSpeakerId,
        media: (['system', 'mic'] as const).map((name) => [
          name,
          mediaOf(tracksOf(id).find(({ type }) => type === meeting[name])),
        ]),
      }),
    );
  });
}

function memosOf(rows: LibraryRows, { best, factsOf }: Transcriptions) {
  const sessionsOf = indexBy(rows.sessions, 'voiceMemoID');
  // Media linked to the chosen session goes first; the file that the memo itself names is used
  // only when there is none.
  const [mediaOfSession, mediaById] = [indexBy(rows.media, 'sessionID'), indexBy(rows.media, 'id')];
  return rows.memos.map((memo): Recording => {
    const session = best(sessionsOf(memo.id));
    return {
      key: `memo:${hexId(memo.id)}`,
      kind: 'voiceMemo',
      ...timesOf(memo.dateCreated, session.playbackDuration, 'end'),
      ...factsOf(session, memo),
      media: [['single', mediaOf(mediaOfSession(session.id)[0] ?? mediaById(memo.mediaFileID)[0])]],
    };
  });
}

/** Sessions that belong to neither a meeting nor a memo were made from a file. */
function filesOf(rows: LibraryRows, { factsOf }: Transcriptions) {
  const mediaOfSession = indexBy(rows.media, 'sessionID');
  const isOwned = ({ recordedMeetingID, systemAudioRecordingID, voiceMemoID }: Fields) =>
    [recordedMeetingID, systemAudioRecordingID, voiceMemoID].some(hexId);
  return rows.sessions
    .filter((session) => !isOwned(session))
    .map((session): Recording => {
      // The track marked as original is preferred, and otherwise the first one found is used.
      const media = mediaOfSession(session.id);
      return {
        key: `session:${hexId(session.id)}`,
        kind: 'file',
        ...timesOf(session.dateCreated, session.playbackDuration, 'start'),
        ...factsOf(session, session),
        media: [['single', mediaOf(media.find(({ type }) => type === 'original') ?? media[0])]],
      };
    });
}

/** Every recording of the library, the oldest first. Touches no file. */
export function buildRecordings(rows: LibraryRows, micSpeakerId: string | null): Recording[] {
  const sessions = transcriptions(rows);
  // A key that ends in a colon was built from a row without a usable id and is dropped. Recordings
  // without a start sort as 0, ahead of those with a later date.
  return [...meetingsOf(rows, sessions, micSpeakerId), ...memosOf(rows, sessions), ...filesOf(rows, sessions)]
    .filter(({ key }) => !key.endsWith(':'))
    .sort((one, other) => (one.startedAt ?? 0) - (other.startedAt ?? 0));
}
