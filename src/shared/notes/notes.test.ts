import { describe, expect, test } from 'vitest';
import type { NoteListItem, NotesPage } from '../bridge/noteRecords.ts';
import { type AutoTitleSources, resolveAutoTitle, transcriptTextForTitle } from './autoNoteTitle.ts';
import { closePartialMarkdown } from './closePartialMarkdown.ts';
import { meetingTitleExcerpts, sanitizeGeneratedTitle } from './generatedTitle.ts';
import { nameOfNote } from './noteName.ts';
import { applyNoteListEvent, type NoteChange, noteMatchesQuery, toNoteListItem } from './notePaging.ts';
import { noteWhen, sqliteDatetime } from './noteWhen.ts';
import { madeNote } from './testing/madeNote.ts';

describe('the order of lists', () => {
  test.each([
    ['2024-03-05T14:07:09.250Z', '2024-03-05 14:07:09'],
    ['2024-03-05', '2024-03-05 00:00:00'],
    ['2024-03-05T01:30+02:00', '2024-03-04 23:30:00'],
    ['2024-03-05 10:00 -05:30 ', '2024-03-05 15:30:00'],
    ['0099-01-01', '0099-01-01 00:00:00'],
    [' 2024-03-05', ''],
    [null, ''],
  ])('reads %j as the database does', (text, key) => {
    expect(sqliteDatetime(text)).toBe(key);
  });

  test.each([
    ['personal', '[]', 'edited'],
    ['personal', '[{}]', 'made'],
    ['upload', null, 'made'],
  ] as const)('places a %s note with the transcript %s by when it was %s', (note_type, transcript, when) => {
    expect(noteWhen({ note_type, transcript, created_at: 'made', updated_at: 'edited' })).toBe(when);
  });

  test('cuts no character of a preview in half', () => {
    expect(toNoteListItem(madeNote({ id: 1, enhanced_content: '', content: '😀'.repeat(700) })).preview).toBe(
      '😀'.repeat(600),
    );
  });
});

describe('a change of a note in a loaded list of 3 out of 10', () => {
  const items = [30, 20, 10].map((id) => toNoteListItem(madeNote({ id })));
  const page: NotesPage = { items, total: 10, nextCursor: { id: 10, when: items[2]?.sort_when ?? '' } };
  const inFolder = (note: NoteListItem) => noteMatchesQuery({ folderId: 1 }, note);

  test.each<[string, NoteChange, number[], number]>([
    ['a new one takes its place', { type: 'added', note: madeNote({ id: 25 }) }, [30, 25, 20, 10], 11],
    ['an old one only counts', { type: 'added', note: madeNote({ id: 5 }) }, [30, 20, 10], 11],
    [
      'an edited one rises',
      { type: 'updated', note: madeNote({ id: 10, updated_at: '2025-01-01' }) },
      [10, 30, 20],
      10,
    ],
    ['a moved one leaves', { type: 'updated', note: madeNote({ id: 20, folder_id: 2 }) }, [30, 10], 9],
    ['a deleted one leaves', { type: 'deleted', id: 30 }, [20, 10], 9],
  ])('%s', (_what, event, ids, total) => {
    const next = applyNoteListEvent(page, event, inFolder);
    expect([next.items.map(({ id }) => id), next.total]).toEqual([ids, total]);
  });

  test('one that is not about it leaves the very same list', () => {
    expect(applyNoteListEvent(page, { type: 'deleted', id: 7 }, inFolder)).toBe(page);
    expect(
      applyNoteListEvent(page, { type: 'updated', note: madeNote({ id: 40, folder_id: 2 }) }, inFolder),
    ).toBe(page);
  });
});

describe('automatic titles', () => {
  const note = {
    title: 'Neue Notiz',
    auto_title: null,
    transcript: '[{"text":" Hello "},{}]',
    calendar_event_id: null,
  };
  const sources: AutoTitleSources = {
    placeholders: ['Neue Notiz'],
    calendarTitle: null,
    generate: async () => 'Generated',
    fallback: () => 'Dated',
  };
  const silent = { generate: () => Promise.reject(new Error('No model')) };
  const earlier = { title: 'Earlier', auto_title: 'Earlier' };

  test.each([
    ['a placeholder', {}, {}, 'Generated'],
    ['no transcript yet', { transcript: '[]' }, {}, null],
    ['the user’s own title', { title: 'Mine', auto_title: 'Earlier' }, {}, null],
    ['an earlier automatic title', earlier, {}, 'Generated'],
    ['one that the user has seen', earlier, { isNamed: true }, null],
    ['an event', { calendar_event_id: 'e' }, { calendarTitle: ' Standup ' }, 'Standup'],
    ['an event that is gone', { calendar_event_id: 'e' }, {}, 'Dated'],
    ['no model', {}, silent, 'Dated'],
    ['no model, and an earlier title', earlier, silent, null],
    ['the same title again', { title: 'Generated', auto_title: 'Generated' }, {}, null],
  ])('%s', async (_what, fields, changes, title) => {
    expect(await resolveAutoTitle({ ...note, ...fields }, { ...sources, ...changes })).toBe(title);
  });

  test('are made of a transcript’s words, of a long one from three places', () => {
    expect([note.transcript, ' [plain '].map(transcriptTextForTitle)).toEqual(['Hello', '[plain']);
    const lines = Array.from({ length: 1000 }, (_, line) => `line ${String(line).padStart(4, '0')}`).join(
      '\n',
    );
    const starts = meetingTitleExcerpts(lines)
      .split('\n[...]\n')
      .map((excerpt) => excerpt.slice(0, 9));
    expect(starts).toEqual(['line 0080', 'line 0400', 'line 0720']);
  });

  test.each([
    [' “«Plan"” ', 'Plan'],
    ['"Plan', 'Plan'],
    ['The workers’', 'The workers’'],
    ['About "it"', 'About "it"'],
    ['"', ''],
    ['# **Plan**\n\nWe meet on Monday.', 'Plan'],
    ['x'.repeat(100), ''],
  ])('keep of the answer %j the title %j', (answer, title) => {
    expect(sanitizeGeneratedTitle(answer)).toBe(title);
  });
});

test.each([
  ['Some **bold', 'Some **bold**'],
  ['snake_case and _word', 'snake_case and _word_'],
  ['**bold _it', '**bold _it_**'],
  ['word*', 'word'],
  ['**a `*` b', '**a `*` b**'],
  ['``code` more', '``code` more``'],
  ['a\\*b', 'a\\*b'],
  ['[link](a_b', '[link](a_b)'],
  ['- **', ''],
  ['Para\n---', 'Para'],
  ['| --- |', ''],
  ['#######', '#######'],
  ['Intro\n````\n```\nx', 'Intro\n````\n```\nx\n````'],
  ['~~~\na\n~~~', '~~~\na\n~~~'],
  ['**open\n', '**open\n'],
])('Markdown that is still being written, %j, shows as %j', (partial, shown) => {
  expect(closePartialMarkdown(partial)).toBe(shown);
});

test.each([
  ['Trip', 'tent', 'Trip'],
  ['Untitled Note', 'Call Ben about the car\nand the tent', 'Call Ben about the car'],
  [
    'untitled',
    '\n## - [ ] **Buy** two [stoves](https://a.example), snake_case and 5 \\* 3',
    'Buy two stoves, snake_case and 5 * 3',
  ],
  ['Ohne Titel', '1. Eiche', 'Eiche'],
  ['untitled', 'Oak[[1]](https://a.example#1) and [ash](b)', 'Oak[1] and ash'],
  ['untitled', '&#x20;       Leeds, 4 May\n\nDear Anna,', 'Leeds, 4 May'],
  ['untitled', '~20 people, ~~and~~ **Mei**', '~20 people, and Mei'],
  ['untitled', '~~周三~~周四，好~~谢谢 **중요:**&#x32;026', '周三周四，好~~谢谢 중요:2026'],
  ['untitled', 'Two things:\\\n1\\. keys', 'Two things'],
  ['untitled', 'See <https://a.example/b> of \\<b> first', 'See https://a.example/b of <b> first'],
  ['untitled', `${'word '.repeat(20)}`, `${'word '.repeat(12).trim()}…`],
  ['untitled', '会'.repeat(70), `${'会'.repeat(60)}…`],
  ['Untitled Note', '', 'Untitled Note'],
])('a note with the title %j and the text %j is called %j', (title, text, name) => {
  expect(nameOfNote(title, text, ['Ohne Titel'])).toBe(name);
});
