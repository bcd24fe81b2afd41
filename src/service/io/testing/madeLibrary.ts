/*
 * Builds a small MacWhisper library on disk, with a real SQLite database and audio files that
 * ffmpeg generates, so ffmpeg must be on the path. makeLibrary creates the folders and tables
 * first and then returns helpers that share one root. meeting, memo and file each add the linked
 * rows and sound files of one item, while write and insert allow for special cases.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { macWhisperPaths } from '../import/macWhisper/library.ts';

/**
 * The columns have no types or constraints, so SQLite stores values as they are given, and a
 * column that a row leaves out is null.
 */
const TABLES = `
  CREATE TABLE recordedmeeting (id, date, title, appName, duration, dateCreated, dateDeleted);
  CREATE TABLE voicememos (id, dateCreated, mediaFileID, title, dateDeleted);
  CREATE TABLE session (id, dateCreated, dateUpdated, userChosenTitle, aiTitle, recordedMeetingID, systemAudioRecordingID,
    voiceMemoID, originalFilename, originalFileHash, playbackDuration, startTimeOffset, transcriptionDidSucceed,
    isBeingRetranscribed, isTransient, isIncomingLiveStream, dateDeleted);
  CREATE TABLE mediafile (id, sessionID, filename, type, recordedMeetingID, voiceMemoID, systemAudioRecordingID, fileExtension);
  CREATE TABLE transcriptline (sessionId, start, "end", speakerID, text, wordsJson, orderIndex);`;

type Row = Record<string, unknown>;

/**
 * Fills all 16 bytes with the number, of which a byte keeps the lowest eight bits: 257 gives the
 * same id as 1. keyOf writes 10 as 0A, sixteen times.
 */
export const idOf = (number: number): Buffer => Buffer.alloc(16, number);
export const keyOf = (prefix: string, number: number): string =>
  `${prefix}:${idOf(number).toString('hex').toUpperCase()}`;

/** An older library of MacWhisper, without its tables of system recordings and speakers. An item's rows share its number. */
export function makeLibrary(root: string) {
  const paths = macWhisperPaths(root);
  mkdirSync(paths.externalMedia, { recursive: true });
  // Opens and closes the database for each call, so no connection stays open between writes. exec
  // takes several statements at once, as TABLES needs; a prepared statement takes one.
  const write = (sql: string, values?: unknown[]) => {
    const db = new Database(paths.db);
    if (values) db.prepare(sql).run(values);
    else db.exec(sql);
    db.close();
  };
  // The quotes let a reserved word such as end serve as a column name. The array of question marks
  // turns into a list with commas inside the template.
  const insert = (table: string, row: Row) =>
    write(
      `INSERT INTO ${table} ("${Object.keys(row).join('", "')}") VALUES (${Object.keys(row).map(() => '?')})`,
      Object.values(row),
    );
  let hertz = 200;
  /** Each file has a tone of its own. */
  const sound = (path: string) => {
    mkdirSync(dirname(path), { recursive: true });
    // The sound lasts one second, whatever duration the rows state.
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `sine=${hertz++}:d=1`, path]);
  };
  const media = (filename: string, row: Row) => {
    sound(join(paths.externalMedia, filename));
    insert('mediafile', { filename, ...row });
  };
  write(TABLES);

  return {
    paths,
    write,
    insert,
    sound,
    // The time goes into date as the end of the meeting. An empty tracks list makes a meeting
    // without audio, and session is spread last, so it can override the other columns.
    meeting(
      number: number,
      stoppedAt: string,
      { session = {}, tracks = ['App', 'Mic'], duration = 600 } = {},
    ) {
      const id = idOf(number);
      insert('recordedmeeting', { id, date: stoppedAt, duration, appName: 'Zoom' });
      insert('session', { id, recordedMeetingID: id, transcriptionDidSucceed: 1, ...session });
      for (const track of tracks)
        media(`${number}-${track}.m4a`, { recordedMeetingID: id, type: `meeting${track}Audio` });
    },
    memo(number: number, stoppedAt: string, title: string) {
      const id = idOf(number);
      // The memo points to its audio through mediaFileID, so the media row below must have the
      // same id.
      insert('voicememos', { id, dateCreated: stoppedAt, title, mediaFileID: id });
      insert('session', { id, voiceMemoID: id, playbackDuration: 60 });
      media(`${number}.wav`, { id });
    },
    // Here the media row points to the session instead. The original name stands only in the
    // session; on disk the file is named by its number.
    file(number: number, addedAt: string, originalFilename: string) {
      insert('session', { id: idOf(number), dateCreated: addedAt, originalFilename, playbackDuration: 7200 });
      media(`${number}.mp3`, { sessionID: idOf(number), type: 'original' });
    },
  };
}
