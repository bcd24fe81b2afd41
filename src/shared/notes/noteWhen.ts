import type { NoteItem, NoteListItem } from '../bridge/noteRecords.ts';

/** A whole row or a list row, as far as its place in time goes. */
type DatedNote = Pick<NoteItem, 'note_type' | 'created_at' | 'updated_at'> &
  Partial<Pick<NoteItem, 'transcript'> & Pick<NoteListItem, 'has_transcript' | 'sort_when'>>;

type Ranked = Pick<NoteListItem, 'id' | 'sort_when'>;

const DATE_TIME =
  /^(\d{4})-(\d\d)-(\d\d)(?:[T ](\d\d):(\d\d)(?::(\d\d)(?:\.\d+)?)?)? *(?:[Zz]|([+-])(\d\d):(\d\d))? *$/;

/** Nothing is trimmed: the database looks at the stored bytes only, and both must agree. */
export const hasTranscript = ({ transcript, has_transcript }: Partial<DatedNote>): boolean =>
  typeof transcript === 'string' ? transcript !== '' && transcript !== '[]' : Boolean(has_transcript);

export const isRecordingNote = (note: DatedNote): boolean =>
  note.note_type === 'meeting' || note.note_type === 'upload' || hasTranscript(note);

/** A recording happened when it was made; naming a speaker must not lift an old call to the top. */
export const noteWhen = (note: DatedNote): string =>
  isRecordingNote(note) ? note.created_at : note.updated_at;

/** What SQLite's `datetime` makes of a text; empty where it answers null. */
export function sqliteDatetime(value: unknown): string {
  const parts = typeof value === 'string' ? DATE_TIME.exec(value) : null;
  if (!parts) return '';
  const part = (index: number) => Number(parts[index] ?? 0);
  const offset = (parts[7] === '-' ? -1 : 1) * (part(8) * 60 + part(9));
  const date = new Date(0);
  date.setUTCFullYear(part(1), part(2) - 1, part(3));
  date.setUTCHours(part(4), part(5) - offset, part(6));
  const text = date.toISOString();
  return /^\d{4}-/.test(text) ? text.slice(0, 19).replace('T', ' ') : '';
}

export const noteSortWhen = (note: DatedNote): string => note.sort_when ?? sqliteDatetime(noteWhen(note));

/** The order of every list: the newest first, and of two equally new ones the later made. */
export function compareNotesForList(one: Ranked, other: Ranked): number {
  if (one.sort_when === other.sort_when) return other.id - one.id;
  return one.sort_when > other.sort_when ? -1 : 1;
}
