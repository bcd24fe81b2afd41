import { expect, test } from 'vitest';
import type { NoteCursor, NotesPageQuery } from '../../../shared/bridge/noteRecords.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { pageSize } from './noteLists.ts';

const bed = storageTestBed();

interface Made {
  type?: string;
  created?: string;
  updated?: string;
  transcript?: string;
  folderId?: number | null;
}

function make(
  title: string,
  { type = 'personal', created, updated, transcript, folderId }: Made = {},
): number {
  const { id } = bed.database.notes.saveNote(title, '', type, null, null, folderId ?? null).note;
  bed.database
    .sql(`
      UPDATE notes SET created_at = COALESCE(?, created_at), updated_at = COALESCE(?, updated_at), transcript = ?,
        folder_id = CASE WHEN ? THEN NULL ELSE folder_id END WHERE id = ?`)
    .run(created ?? null, updated ?? null, transcript ?? null, folderId === null ? 1 : 0, id);
  return id;
}

const titles = (rows: ReadonlyArray<{ title: string }>) => rows.map(({ title }) => title);

test('recordings are listed by when they happened, typed notes by their last edit', () => {
  const edited = { created: '2024-01-01 08:00:00', updated: '2024-06-01 08:00:00' };
  make('typed', edited);
  make('without words', { ...edited, updated: '2024-05-01 08:00:00', transcript: '[]' });
  make('meeting', { ...edited, type: 'meeting' });
  make('with words', { ...edited, created: '2024-02-01T08:00:00+02:00', transcript: '[{"text":"a"}]' });
  make('undated', { type: 'upload', created: 'now' });
  const { items } = bed.database.noteLists.getNotesPage({});
  expect(items.map(({ title, sort_when, has_transcript }) => [title, sort_when, has_transcript])).toEqual([
    ['typed', '2024-06-01 08:00:00', 0],
    ['without words', '2024-05-01 08:00:00', 0],
    ['with words', '2024-02-01 06:00:00', 1],
    ['meeting', '2024-01-01 08:00:00', 0],
    ['undated', '', 0],
  ]);
});

test('pages neither skip nor repeat a note, also among notes of the same second or without a date', () => {
  for (const updated of ['2024-01-01 08:00:00', '2024-01-02 08:00:00', 'never']) {
    for (const title of ['a', 'b', 'c']) make(title + updated, { updated });
  }
  const all = bed.database.noteLists.getNotes();
  for (const limit of [1, 2, 3, 4, 9]) {
    const seen: string[] = [];
    let cursor: NoteCursor | null = null;
    do {
      const page = bed.database.noteLists.getNotesPage({ limit, cursor });
      expect(page).toMatchObject({
        total: 9,
        items: expect.objectContaining({ length: Math.min(limit, 9 - seen.length) }),
      });
      seen.push(...titles(page.items));
      cursor = page.nextCursor;
    } while (cursor);
    expect(seen).toEqual(titles(all));
  }
});

test('a list holds what was asked for, and all live notes where the question makes no sense', () => {
  const { containers, noteLists } = bed.database;
  const folderId = containers.createFolder('Work').folder?.id as number;
  const spaceId = containers.getPrivateSpaceId() as number;
  make('upload', { type: 'upload' });
  make('meeting', { type: 'meeting' });
  make('work', { folderId });
  make('root', { folderId: null });
  const gone = containers.createFolder('Gone').folder?.id as number;
  make('deleted', { folderId: gone });
  containers.deleteFolder(gone);

  const everything = ['root', 'work', 'meeting', 'upload'];
  const cases: Array<[{ [Field in keyof NotesPageQuery]?: unknown }, string[]]> = [
    [{ spaceId }, everything],
    [{ spaceId, rootOnly: true }, ['root']],
    [{ spaceId, rootOnly: true, folderId }, ['work']],
    [{ spaceId: 99, folderId }, []],
    [{ kind: 'meeting' }, ['meeting']],
    [{ kind: 'note' }, ['root', 'work', 'upload']],
    [{ noteType: 'upload' }, ['upload']],
    [
      {
        folderId: String(folderId),
        kind: 'upload',
        noteType: 7,
        rootOnly: 'yes',
        cursor: { when: '', id: '1' },
      },
      everything,
    ],
    [{ folderId: 0, spaceId, rootOnly: 1, cursor: { when: 'x'.repeat(33), id: 1 } }, everything],
  ];
  for (const [query, expected] of cases) {
    const page = noteLists.getNotesPage(query);
    expect([query, titles(page.items), page.total]).toEqual([query, expected, expected.length]);
  }
  expect(titles(noteLists.getNotes(null, 10, null, spaceId))).toEqual(['root']);
  expect(titles(noteLists.getNotesForSpace(spaceId, 2))).toEqual(['root', 'work']);
  expect(noteLists.getNoteIds('meeting')).toHaveLength(1);
  expect(noteLists.getNoteIdsInScope(spaceId, folderId, [1, 2, 3, 5])).toEqual([3]);
  expect(noteLists.getNoteIdsInScope(null, null, [])).toEqual([]);
  expect(noteLists.getNoteViewCounts()).toEqual({ meetings: 1, notes: 3, deleted: 1 });
});

test('a row shows the first words of a note, and none of its long texts', () => {
  const { notes, noteLists } = bed.database;
  const { id } = notes.saveNote('a', 'b'.repeat(700)).note;
  const preview = () => noteLists.getNotes()[0]?.preview;
  expect(preview()).toBe('b'.repeat(600));
  notes.updateNote(id, { enhanced_content: 'better' });
  expect(preview()).toBe('better');
  notes.updateNote(id, { enhanced_content: '' });
  expect(preview()).toBe('b'.repeat(600));
  expect(noteLists.getNotes()[0]).not.toHaveProperty('content');
});

test.each([
  [undefined, 100],
  [0, 100],
  [2.5, 100],
  ['7', 100],
  [7, 7],
  [5000, 1000],
])('a page for the limit %j holds %d notes', (limit, size) => expect(pageSize(limit)).toBe(size));
