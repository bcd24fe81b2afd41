/*
 * Reads the SQLite database of another application and its microphone preference. Each database
 * read opens its own connection through `reading` and closes it before returning, so no handle
 * outlives a call. readLibraryRows fetches the rows for a whole scan at once, while readLines
 * fetches the lines of a single session when they are needed. inferMicSpeakerId then combines the
 * preference with those rows to tell which speaker id is the microphone's.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { attempt } from '../../../../shared/attempt.ts';
import type { Fields } from '../../../../shared/looseJson.ts';
import { runProgram } from '../../../core/processes/runProgram.ts';
import { hexId } from './libraryValues.ts';

export const defaultRoot = (): string => join(homedir(), 'Library', 'Application Support', 'MacWhisper');

export const macWhisperPaths = (root: string) => ({
  db: join(root, 'Database', 'main.sqlite'),
  externalMedia: join(root, 'Database', 'ExternalMedia'),
  /** Where older versions wrote the tracks of meetings. */
  recordedMeetings: join(root, 'RecordedMeetings'),
});

export type LibraryPaths = ReturnType<typeof macWhisperPaths>;
export type LibraryRows = ReturnType<typeof readLibraryRows>;

/**
 * Below this number of meetings no id is inferred, since a voice could lead by chance.
 */
const LEAST_MEETINGS = 3;
const MICROPHONE_SHARE = 0.8;

/** The library is never created and never written. */
function reading<Result>(
  { db: path }: LibraryPaths,
  read: (all: (sql: string, ...values: unknown[]) => Fields[]) => Result,
): Result {
  const db = new Database(path, { readonly: true, fileMustExist: true });
  try {
    db.pragma('query_only = ON');
    return read((sql, ...values) => db.prepare<unknown[], Fields>(sql).all(...values));
  } finally {
    db.close();
  }
}

/**
 * A failing `required` query throws out of the whole read, while a failing `optional` one gives no
 * rows. micCandidates holds the two speaker ids found in the most meeting sessions: the leader and
 * the runner-up that it has to beat.
 */
export const readLibraryRows = (paths: LibraryPaths) =>
  reading(paths, (required) => {
    // Older libraries lack these tables.
    const optional = (sql: string) => attempt(() => required(sql), []);
    return {
      meetings: required('SELECT id, date, appName, duration FROM recordedmeeting WHERE dateDeleted IS NULL'),
      systemRecordings: optional(
        'SELECT id, date, appName, duration FROM systemaudiorecording WHERE dateDeleted IS NULL',
      ),
      memos: optional('SELECT id, dateCreated, mediaFileID, title FROM voicememos WHERE dateDeleted IS NULL'),
      sessions: required(`
        SELECT id, dateCreated, dateUpdated, userChosenTitle, aiTitle, recordedMeetingID, systemAudioRecordingID,
          voiceMemoID, originalFilename, playbackDuration, startTimeOffset, transcriptionDidSucceed, isBeingRetranscribed
        FROM session
        WHERE dateDeleted IS NULL AND COALESCE(isTransient, 0) = 0 AND COALESCE(isIncomingLiveStream, 0) = 0`),
      media: required(
        'SELECT id, sessionID, filename, type, recordedMeetingID, systemAudioRecordingID, fileExtension FROM mediafile',
      ),
      lineCounts: required('SELECT sessionId, COUNT(*) AS n FROM transcriptline GROUP BY sessionId'),
      speakerNames: optional(`
        SELECT sessionID, speaker.name FROM session_speaker JOIN speaker ON speaker.id = speakerID
        WHERE COALESCE(speaker.isStub, 0) = 0`),
      micCandidates: optional(`
        SELECT line.speakerID, COUNT(DISTINCT line.sessionId) AS sessions
        FROM transcriptline line JOIN session ON session.id = line.sessionId
        WHERE session.recordedMeetingID IS NOT NULL AND line.speakerID IS NOT NULL
        GROUP BY line.speakerID ORDER BY sessions DESC LIMIT 2`),
    };
  });

/**
 * The session id is hex text in this code but bytes in the table, so it is turned back before it
 * is bound. SQLite never finds a text equal to a blob.
 */
export const readLines = (paths: LibraryPaths, sessionId: string): Fields[] =>
  reading(paths, (all) =>
    all(
      `SELECT start, "end" AS finish, speakerID, text, wordsJson FROM transcriptline WHERE sessionId = ?
      ORDER BY COALESCE(orderIndex, 0), start`,
      Buffer.from(sessionId, 'hex'),
    ),
  );

/** Empty where there is no such preference, or no such program. */
export async function readMicSpeakerPreference(): Promise<string> {
  const args = ['read', 'com.goodsnooze.MacWhisper', 'meetingMicrophoneSpeakerID'];
  const { code, stdout } = await runProgram('/usr/bin/defaults', args, { timeoutMs: 5000 });
  return code === 0 ? stdout.trim() : '';
}

/** The microphone's lines carry one speaker id in all meetings; every other id lives in one session. */
export function inferMicSpeakerId(
  { sessions, micCandidates: [first, second] }: LibraryRows,
  preference: string,
): string | null {
  // A preference in the form of a UUID wins: without dashes and in capitals it has the shape that
  // hexId gives. Anything else falls through to the count of sessions.
  const preferred = preference.replaceAll('-', '').toUpperCase();
  if (/^[\dA-F]{32}$/.test(preferred)) return preferred;
  const meetings = sessions.filter(({ recordedMeetingID }) => hexId(recordedMeetingID)).length;
  // With 5 meetings the first id needs 4 sessions, as 0.8 × 5 = 4. A tie with the second id names
  // nobody. Without candidates, Number(undefined) is NaN and the comparison fails.
  const standsOut =
    Number(first?.sessions) >= MICROPHONE_SHARE * meetings && first?.sessions !== second?.sessions;
  return (meetings >= LEAST_MEETINGS && standsOut && hexId(first?.speakerID)) || null;
}
