import { DAY_MS } from '../../shared/home/formats.ts';
import { toSqliteTime } from '../../shared/storage/dbTimestamp.ts';
import { NOTE_WHEN_SQL } from '../storage/schema/noteOrder.ts';

/**
 * SQL for the notes in which somebody spoke. An upload was made when its file came, not when it was spoken. A long
 * transcript is told by its size, so that it is not read.
 */
export const IS_RECORDED = `
  deleted_at IS NULL AND note_type IN ('meeting', 'personal')
  AND iif(octet_length(transcript) > 64, 1, trim(transcript) NOT IN ('', '[]'))`;

/** For a recorded note this is when it was made, in the form that the index of the note lists holds. */
export const RECORDED_AT = NOTE_WHEN_SQL;

/** With a day to spare at both ends: people can have begun to speak before their note was made. */
export const madeAround = (start: Date, end: Date): [from: string, to: string] => [
  toSqliteTime(new Date(start.getTime() - DAY_MS)),
  toSqliteTime(new Date(end.getTime() + DAY_MS)),
];
