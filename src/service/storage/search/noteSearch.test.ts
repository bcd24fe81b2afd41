import { expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { buildNoteSearchQuery } from './noteSearchQuery.ts';

const bed = storageTestBed();
const add = (title: string, content = '', folderId: number | null = null) =>
  bed.database.notes.saveNote(title, content, 'personal', null, null, folderId).note.id;
const search = (...question: [unknown, number?, (number | null)?, (number | null)?]) =>
  bed.database.noteSearch.searchNotes(...question).map(({ title }) => title);

test.each<[typed: unknown, query: string]>([
  ["don't e-mail", '"don"* "t"* "e"* "mail"*'],
  ['3.5 _x R&D', '"3"* "5"* "_x"* "R"* "D"*'],
  ['cafe\u0301', '"café"*'],
  ['\u0301 __ 🎉 "OR" *', '"OR"*'],
  [42, ''],
])('%j is asked as %s', (typed, query) => expect(buildNoteSearchQuery(typed)).toBe(query));

test('each word must begin a word of the note, and the best match comes first', () => {
  add('Weekly meeting', 'Planning the summer');
  add('Meeting');
  add('Notes', 'A meeting that was long, with much to say and little of it about the plans we have');
  expect(search('meet plan')).toEqual(['Weekly meeting', 'Notes']);
  expect(search('MEET')).toEqual(['Meeting', 'Weekly meeting', 'Notes']);
  expect(search('eeting')).toEqual([]);
  expect(search('meet', 1)).toEqual(['Meeting']);
  expect(search('🎉 __')).toEqual([]);
});

test('a pasted text that repeats itself is answered at once', () => {
  for (let note = 0; note < 50; note++) add('meeting', 'plan and meeting '.repeat(100));
  const startedAt = performance.now();
  expect(search('plan meeting '.repeat(1000), 5)).toHaveLength(5);
  expect(performance.now() - startedAt).toBeLessThan(1000);
});

test('only live notes of the asked place are found', () => {
  const folder = bed.database.containers.createFolder('Work').folder;
  add('plan at work', '', folder?.id);
  add('plan at home');
  bed.database.deletedNotes.deleteNotes([add('plan no more')]);
  const { id, space_id } = folder ?? { id: 0, space_id: 0 };
  expect(search('plan').sort()).toEqual(['plan at home', 'plan at work']);
  expect(search('plan', 50, space_id, id)).toEqual(['plan at work']);
  expect(search('plan', 50, space_id + 1)).toEqual([]);
  expect(search('plan', 50, space_id).length).toBe(2);
});

test('Chinese and Japanese words are found inside a clause, after those that begin one', () => {
  add('今天的会议记录', 'Q3 plan');
  add('会议', '');
  add('プロジェクトの会議');
  bed.database.deletedNotes.deleteNotes([add('昨天的会议')]);
  expect(search('会议')).toEqual(['会议', '今天的会议记录']);
  expect(search('会议', 1)).toEqual(['会议']);
  expect(search('会议 记录 q3')).toEqual(['今天的会议记录']);
  expect(search('会议 q4')).toEqual([]);
  expect(search('会議')).toEqual(['プロジェクトの会議']);
  expect(search('会议_')).toEqual(['会议']);
});
