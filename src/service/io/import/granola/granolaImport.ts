/*
 * Turns the text of one exported CSV file into note rows ready for the database, plus a list of
 * warnings. The header record decides which column feeds which field; after that each record is
 * read through a lookup by field name, so the row code never deals with column positions. Keys for
 * notes come from an allocator that remembers what it has handed out, and a caller with several
 * files must pass the same one to each call. Only an empty text, an unusable header or a lack of
 * records fails the file as a whole.
 */
import { parseDbTimestamp } from '../../../../shared/storage/dbTimestamp.ts';
import { mapInTurns } from '../../../core/inTurns.ts';
import type { ImportedNoteRow } from '../../../storage/notes/importedNotes.ts';
import { importIdentity, sha256 } from '../importIdentity.ts';
import { normalizeDate, parseAttendees, parseTranscriptToSegments } from './granolaCells.ts';
import { readCsv } from './readCsv.ts';

/** The columns have changed from one export to the next. The first name that is found holds. */
const HEADER_SYNONYMS = {
  id: ['id', 'noteid', 'docid', 'documentid'],
  title: ['title', 'documenttitle', 'notetitle', 'name', 'meetingtitle'],
  summary: ['summary', 'ainotes', 'aisummary', 'enhancednotes', 'content'],
  userNotes: ['notes', 'mynotes', 'usernotes'],
  transcript: ['transcript', 'transcription', 'fulltranscript'],
  createdAt: ['createdat', 'documentcreated', 'date', 'created', 'meetingdate', 'starttime', 'datetime'],
  attendees: ['attendees', 'participants', 'people', 'guests'],
};

type Field = keyof typeof HEADER_SYNONYMS;

interface GranolaWarning {
  code:
    | 'MALFORMED_QUOTE_RECOVERED'
    | 'UNKNOWN_COLUMNS_IGNORED'
    | 'TRANSCRIPT_COLUMN_MISSING'
    | 'ROW_EMPTY_SKIPPED'
    | 'ROW_COLUMN_COUNT_MISMATCH'
    | 'ROW_WITHOUT_TEXT_SKIPPED'
    | 'TITLE_MISSING_DEFAULTED'
    | 'DATE_UNPARSEABLE';
  /** Counts records, not lines; the header is the first. */
  row?: number;
  /**
   * The raw date, the unknown column names or a name for the skipped row, depending on the code.
   */
  detail?: string;
}

type GranolaFile =
  | { notes: ImportedNoteRow[]; warnings: GranolaWarning[] }
  | { error: 'EMPTY_FILE' | 'HEADERS_UNRECOGNIZED' | 'NO_DATA_ROWS' };

type KeyAllocator = (id: string, title: string, rawDate: string) => string;

type Warn = (code: GranolaWarning['code'], detail?: string) => void;

/** Rows without an id that share title and date get keys of their own, and the same ones when they are read again. */
export function createGranolaNoteKeyAllocator(): KeyAllocator {
  const shortHash = (text: string) => sha256(text).slice(0, 16);
  // Plain hashes already handed out. They are tracked apart from the counts because two different
  // pairs can share one plain hash.
  const given = new Set<string>();
  const counts = new Map<string, number>();
  return (id, title, rawDate) => {
    if (id) return id;
    // The plain form joins with a bar, so title "a|b" with date "c" and title "a" with date "b|c"
    // hash alike. The JSON form keeps such pairs apart for counting.
    const [pair, plain] = [JSON.stringify([title, rawDate]), shortHash(`${title}|${rawDate}`)];
    const occurrence = counts.get(pair) ?? 0;
    counts.set(pair, occurrence + 1);
    // The first row of a pair gets the plain hash, the second is hashed with occurrence 1, the
    // third with 2. The keys thus depend on reading equal rows in the same order each time.
    if (given.has(plain)) return shortHash(JSON.stringify(['v2', title, rawDate, occurrence]));
    given.add(plain);
    return plain;
  };
}

/**
 * Letter case and punctuation don't count, so Document_ID is matched as documentid. Where a name
 * stands twice, the first column is used, and a field without a column is missing from the map.
 */
function mapHeaders(header: readonly string[]): Map<string, number> {
  const names = header.map((cell) => cell.toLowerCase().replace(/[^a-z0-9]/g, ''));
  const columns = Object.entries(HEADER_SYNONYMS).flatMap(([field, accepted]) => {
    const name = accepted.find((candidate) => names.includes(candidate));
    return name ? [[field, names.indexOf(name)] as const] : [];
  });
  return new Map(columns);
}

const jsonOrNull = (list: readonly unknown[]): string | null =>
  list.length > 0 ? JSON.stringify(list) : null;

function noteOf(
  cell: (field: Field) => string,
  allocateKey: KeyAllocator,
  warn: Warn,
): ImportedNoteRow | null {
  const content = [cell('summary'), cell('userNotes')].filter(Boolean).join('\n\n---\n\n');
  const [title, rawDate] = [cell('title') || 'Untitled Note', cell('createdAt')];
  // This comes before a key is allocated, so skipped rows don't use up an occurrence, and before
  // the other warnings, so a skipped row is reported just once here.
  if (!content && !cell('transcript')) {
    const named = [cell('title'), rawDate].filter(Boolean).join(', ');
    warn('ROW_WITHOUT_TEXT_SKIPPED', named || title);
    return null;
  }
  const createdAt = normalizeDate(rawDate);
  if (!cell('title')) warn('TITLE_MISSING_DEFAULTED');
  if (rawDate && !createdAt) warn('DATE_UNPARSEABLE', rawDate);
  // The key is built from the date as written, not the normalized one, so rows with unreadable
  // dates still differ by it. Without a usable time the transcript counts from 0.
  return {
    ...importIdentity('granola', allocateKey(cell('id'), title, rawDate)),
    title,
    content,
    transcript: jsonOrNull(
      parseTranscriptToSegments(cell('transcript'), parseDbTimestamp(createdAt)?.getTime() ?? 0),
    ),
    participants: jsonOrNull(parseAttendees(cell('attendees'))),
    createdAt,
  };
}

/** The notes of one exported file. What is wrong with a row is a warning, and stops no other. */
export async function parseGranolaCsv(
  text: string,
  allocateKey = createGranolaNoteKeyAllocator(),
): Promise<GranolaFile> {
  // The byte order mark counts as white space in a JavaScript pattern, so a text of nothing but
  // that mark is empty too.
  if (!/\S/.test(text)) return { error: 'EMPTY_FILE' };
  const warnings: GranolaWarning[] = [];
  const records = readCsv(text, () => warnings.push({ code: 'MALFORMED_QUOTE_RECOVERED' }));
  // Takes the header off the generator, so that the loop below starts with the first data record.
  const header = records.next().value ?? [];
  const columns = mapHeaders(header);
  // A transcript column alone doesn't make a file acceptable, although a single row may have
  // nothing but a transcript.
  if (!['title', 'summary', 'userNotes'].some((field) => columns.has(field)))
    return { error: 'HEADERS_UNRECOGNIZED' };
  const unknown = header.filter((_cell, column) => ![...columns.values()].includes(column));
  if (unknown.length > 0) warnings.push({ code: 'UNKNOWN_COLUMNS_IGNORED', detail: unknown.join(', ') });
  if (!columns.has('transcript')) warnings.push({ code: 'TRANSCRIPT_COLUMN_MISSING' });

  // Years of meetings take a while, and a recording that goes on meanwhile must lose nothing.
  const notes = await mapInTurns(records, (cells, index) => {
    // Index 0 is the record right after the header, hence row 2.
    const warn: Warn = (code, detail) => warnings.push({ code, row: index + 2, ...(detail && { detail }) });
    if (cells.every((cell) => cell.trim() === '')) {
      warn('ROW_EMPTY_SKIPPED');
      return null;
    }
    if (cells.length !== header.length) warn('ROW_COLUMN_COUNT_MISMATCH');
    // A field without a column, or a row that is too short, reads as an empty string.
    return noteOf((field) => cells[columns.get(field) ?? -1]?.trim() ?? '', allocateKey, warn);
  });
  // Skipped rows are still in the list as null at this point, so a file whose rows were all
  // skipped succeeds with no notes and keeps its warnings.
  return notes.length === 0
    ? { error: 'NO_DATA_ROWS' }
    : { notes: notes.filter((note) => note !== null), warnings };
}
