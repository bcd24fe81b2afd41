/*
 * Checks the import from single cells up to whole picks of files. The cell and CSV cases compare
 * plain input with plain results, while the last test drives GranolaImportService with a faked
 * dialog, hub and vector index, and with files that it writes into the test bed's folder. That
 * last test is one sequence: broken picks, a run with nothing pending, a good pick, two runs and
 * the same pick again. Each step relies on what the earlier ones left in the service and the
 * database, so the order matters.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { stringify } from 'csv-stringify/sync';
import { expect, it, vi } from 'vitest';
import type { ShellWindow } from '../../../../shell/index.ts';
import { fakeHub } from '../../../core/hub/testing/fakeHub.ts';
import { idleVectors } from '../../../storage/testing/idleNeighbours.ts';
import { storageTestBed } from '../../../storage/testing/storageTestBed.ts';
import { normalizeDate, parseAttendees, parseTranscriptToSegments } from './granolaCells.ts';
import { parseGranolaCsv } from './granolaImport.ts';
import { GranolaImportService } from './granolaImportService.ts';
import { readCsv } from './readCsv.ts';

const bed = storageTestBed();

// A quote inside an unquoted cell stays as it is, and text after a closing quote is joined to the
// cell. Two carriage returns in a row make a row of one empty cell, and a comma at the very end
// still adds an empty last cell.
it.each([
  [
    '\uFEFFa,b\r\nc,\r\n',
    [
      ['a', 'b'],
      ['c', ''],
    ],
    false,
  ],
  ['"a,""b""\nc"d,e"f\r\rg,', [['a,"b"\ncd', 'e"f'], [''], ['g', '']], false],
  ['a,"b\nc,d', [['a', 'b\nc,d']], true],
  [
    '"a;b";c\nd,e;"f;g"',
    [
      ['a;b', 'c'],
      ['d,e', 'f;g'],
    ],
    false,
  ],
  ['a\tb,c\td\n', [['a', 'b,c', 'd']], false],
])('reads %j', (text, rows, hasOpenQuote) => {
  const onOpenQuote = vi.fn();
  expect([...readCsv(text, onOpenQuote)]).toEqual(rows);
  expect(onOpenQuote).toHaveBeenCalledTimes(Number(hasOpenQuote));
});

// An impossible day rolls over, so February 30 becomes March 2. 24/8 is read day first because 24
// can't be a month, while 13/13 fits neither way and gives null. Twelve digits are taken as
// seconds, which lands far beyond the year 9999 and gives null too.
it.each([
  ['2026-08-24T10:15:30.5+0530', '2026-08-24 04:45:30'],
  ['2026-02-30', '2026-03-02 00:00:00'],
  ['24/8/2026', '2026-08-24 00:00:00'],
  ['5.8.2026 14:30', '2026-08-05 14:30:00'],
  ['8/24/2026, 12:05 AM', '2026-08-24 00:05:00'],
  ['8/24/2026 3:15pm', '2026-08-24 15:15:00'],
  ['1800000000', '2027-01-15 08:00:00'],
  ['1800000000000', '2027-01-15 08:00:00'],
  ['24 Aug 2026 10:00 GMT', '2026-08-24 10:00:00'],
  ['999999999999', null],
  ['13/13/2026', null],
])('takes %s for %s', (cell, time) => expect(normalizeDate(cell)).toBe(time));

it('finds speakers only where most lines name one of several', () => {
  const linesOf = (text: string) =>
    parseTranscriptToSegments(text, 0).map(({ speakerName, text }) => [speakerName, text]);
  // Three of the five lines name a speaker, which just meets the ratio of 0.6. The fourth has a
  // colon as well, but five words before it, one more than a name may have, so it is joined to the
  // line above.
  expect(linesOf('Intro\r\nAnn: Hi\nBo Li: Hello\nthe one and only thing: this\nAnn: Bye')).toEqual([
    [undefined, 'Intro'],
    ['Ann', 'Hi'],
    ['Bo Li', 'Hello\nthe one and only thing: this'],
    ['Ann', 'Bye'],
  ]);
  // All lines match here, but with one name only, and at least two are needed. The label therefore
  // stays in the text.
  expect(linesOf('Note: one\nNote: two')).toEqual([
    [undefined, 'Note: one'],
    [undefined, 'Note: two'],
  ]);
});

it('gives the user and the others their sides, and each line the time that it takes to say', () => {
  // A hundred words come to 35,000 ms and the single word before them to 600 ms, so the third line
  // starts 35,600 ms after the first.
  const long = Array(100).fill('word').join(' ');
  const start = 1_800_000_000_000;
  const lines = parseTranscriptToSegments(`Me: Hi\nThem: ${long}\nMe: Bye`, start);
  expect(lines).toEqual([
    { text: 'Hi', source: 'mic', speaker: 'you', timestamp: start },
    { text: long, source: 'system', timestamp: start + 600 },
    { text: 'Bye', source: 'mic', speaker: 'you', timestamp: start + 600 + 35_000 },
  ]);
});

// An address in angle brackets needs no dot after the @, but a bare one does, so no@dot is
// dropped. The last piece has 100,000 characters and is dropped for its length before any pattern
// runs on it.
it('keeps the attendees that have an address, and no piece that is far too long', () => {
  expect(parseAttendees(`Ann Li <ann@x>; bo@x.org, Cy\n<d@x>, no@dot, ${'@.'.repeat(50_000)}`)).toEqual([
    { displayName: 'Ann Li', email: 'ann@x' },
    { displayName: 'bo@x.org', email: 'bo@x.org' },
    { displayName: 'd@x', email: 'd@x' },
  ]);
});

it('warns of what is wrong with a row, and goes on', async () => {
  // Content is also a name for the summary, but SUMMARY comes earlier among the synonyms, so
  // Content is reported as unknown and row 5, which has text only there, is skipped. The quoted
  // line break in row 2 doesn't shift the row numbers after it.
  const file = await parseGranolaCsv(
    'Document Title,Content,SUMMARY,notes,date\nA,,"Two\nlines",Mine,someday\n\n,,,Only mine,,extra\nC,Ignored,,,',
  );
  expect(file).toMatchObject({
    notes: [
      { title: 'A', content: 'Two\nlines\n\n---\n\nMine', createdAt: null },
      { title: 'Untitled Note', content: 'Only mine' },
    ],
    warnings: [
      { code: 'UNKNOWN_COLUMNS_IGNORED', detail: 'Content' },
      { code: 'TRANSCRIPT_COLUMN_MISSING' },
      { code: 'DATE_UNPARSEABLE', row: 2, detail: 'someday' },
      { code: 'ROW_EMPTY_SKIPPED', row: 3 },
      { code: 'ROW_COLUMN_COUNT_MISMATCH', row: 4 },
      { code: 'TITLE_MISSING_DEFAULTED', row: 4 },
      { code: 'ROW_WITHOUT_TEXT_SKIPPED', row: 5, detail: 'C' },
    ],
  });
});

it('imports a meeting of which only the transcript is there', async () => {
  expect(await parseGranolaCsv('title;summary;transcript\nCall;;Hello there\nEmpty;;')).toMatchObject({
    notes: [{ title: 'Call', content: '', transcript: expect.stringContaining('Hello there') }],
    warnings: [{ code: 'ROW_WITHOUT_TEXT_SKIPPED', row: 3, detail: 'Empty' }],
  });
});

it('imports the numbered files of an export once, and nothing of a pick with a broken file', async () => {
  const open = vi.fn();
  const reindexAll = vi.fn(async (_notes: readonly object[]) => ({ failed: 0 }));
  const vectors = { ...idleVectors, isReady: () => true, reindexAll };
  const { hub, pushed } = fakeHub();
  const service = new GranolaImportService({
    ...bed,
    hub,
    vectors,
    shell: { dialogs: { open } },
    effects: { tellFiles: vi.fn() },
  });
  // The dialog answers in the order of the object's keys, which puts b-001 before b-000, so the
  // results below hold only if the service sorts the paths itself.
  const pick = (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) writeFileSync(join(bed.userData, name), text);
    open.mockResolvedValue(Object.keys(files).map((name) => join(bed.userData, name)));
    return service.pickAndPreview({} as ShellWindow);
  };
  const csv = (...rows: string[][]) =>
    stringify([['document_id', 'document_title', 'document_created', 'summary'], ...rows]);
  const weekly = ['', 'Weekly', '2026-03-02', 'Same title, same day'];
  const files = {
    'b-001.csv': csv(weekly, ['x', 'Again', '', 'Dropped']),
    'b-000.csv': csv(['x', 'First', '', '"Quoted"'], weekly),
  };

  // The broken file sorts last, so both good files have been read by the time it fails, and still
  // nothing may be pending afterwards.
  for (const [text, error] of [
    ['\uFEFF \n', 'EMPTY_FILE'],
    ['transcript,date\na,b', 'HEADERS_UNRECOGNIZED'],
    ['title\n', 'NO_DATA_ROWS'],
  ] as const) {
    expect(await pick({ ...files, 'c.csv': text })).toEqual({ canceled: false, success: false, error });
  }
  expect(service.run().error).toBe('NO_PENDING_IMPORT');
  expect(await pick(files)).toMatchObject({
    fileName: 'b-000.csv, b-001.csv',
    total: 3,
    newCount: 3,
    sampleTitles: ['First', 'Weekly', 'Weekly'],
  });
  // The array is filled from left to right: the first run takes the pending rows, and the second
  // finds none.
  expect([service.run(), service.run().error]).toEqual([
    {
      ...{ success: true, imported: 3, skipped: 0, errors: [] },
      folder: expect.objectContaining({ name: 'Imported' }),
    },
    'NO_PENDING_IMPORT',
  ]);
  expect(bed.database.notes.getNote(1)).toMatchObject({
    source_file: 'granola:x',
    client_note_id: expect.stringMatching(/^.{14}4.{4}[89ab].{16}$/),
  });
  // The search index is updated after run has returned, hence the poll. One call has to carry all
  // three notes.
  await expect.poll(() => reindexAll.mock.calls.map(([notes]) => notes.length)).toEqual([3]);
  expect(pushed).toContainEqual(['onManyNotesAdded']);
  // The two equal rows without an id get the same two keys again, so all three rows are recognized
  // as already imported.
  expect(await pick(files)).toMatchObject({ newCount: 0, duplicateCount: 3 });
  expect(service.run()).toMatchObject({ imported: 0, skipped: 3 });
});
