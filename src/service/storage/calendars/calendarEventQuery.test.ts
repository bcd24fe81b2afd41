import { expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { dedupedEventsQuery, SELECTED_CALENDAR_EVENT_FILTER } from './calendarEventQuery.ts';

const bed = storageTestBed();

const NINE = '2024-03-05T10:00:00+01:00';
const NINE_UTC = '2024-03-05T09:00:00Z';

type Stored = [id: string, provider: string, start: string, summary: string | null];

function store(...events: Stored[]): void {
  const insert = bed.database.sql(`
    INSERT INTO calendar_events (id, provider, start_time, summary, end_time, calendar_id)
    VALUES (?, ?, ?, ?, '2024-03-05T12:00:00Z', 'work')`);
  for (const event of events) insert.run(...event);
}
const read = (where = 'TRUE') =>
  bed.database
    .sql<{ id: string }>(dedupedEventsQuery(where))
    .all()
    .map(({ id }) => id);

test.each<[string, Stored[], string[]]>([
  [
    'read directly and mirrored',
    [
      ['a', 'apple', NINE_UTC, 'Talk'],
      ['g', 'google', NINE, 'Talk'],
    ],
    ['g'],
  ],
  [
    'mirrored twice',
    [
      ['a', 'apple', NINE, 'Talk'],
      ['f', 'fantastical', NINE, 'Talk'],
    ],
    ['f'],
  ],
  [
    'on two mirrored calendars',
    [
      ['a', 'apple', NINE, 'Talk'],
      ['b', 'apple', NINE, 'Talk'],
    ],
    ['a', 'b'],
  ],
  [
    'read from two accounts',
    [
      ['g', 'google', NINE, 'Talk'],
      ['m', 'microsoft', NINE_UTC, 'Talk'],
    ],
    ['g', 'm'],
  ],
  [
    'without a title',
    [
      ['a', 'apple', NINE, null],
      ['g', 'google', NINE, ''],
    ],
    ['g'],
  ],
  [
    'beside another at the same time',
    [
      ['a', 'apple', NINE, 'Walk'],
      ['g', 'google', NINE, 'Talk'],
    ],
    ['a', 'g'],
  ],
])('a meeting %s', (_name, events, expected) => {
  store(...events);
  expect(read().sort()).toEqual(expected);
});

test('events come as stored, in the order of their instants', () => {
  store(['late', 'google', '2024-03-05T09:30:00Z', 'B'], ['early', 'google', NINE, 'A']);
  expect(read()).toEqual(['early', 'late']);
  const row = bed.database.sql('SELECT * FROM calendar_events WHERE id = ?').get('late');
  expect(bed.database.sql(dedupedEventsQuery("id = 'late'")).all()).toEqual([row]);
});

test('only calendars that the user wants read count', () => {
  const providers = ['google', 'microsoft', 'apple', 'fantastical'];
  store(...providers.map((provider): Stored => [provider, provider, NINE, provider]));
  expect(read(SELECTED_CALENDAR_EVENT_FILTER)).toEqual(['fantastical']);
  bed.database.db?.exec(`
    INSERT INTO google_calendars (id, summary, is_selected) VALUES ('work', '', 0);
    INSERT INTO microsoft_calendars (id, summary) VALUES ('work', '');
    INSERT INTO apple_calendars (id, title) VALUES ('work', '');`);
  expect(read(SELECTED_CALENDAR_EVENT_FILTER).sort()).toEqual(['apple', 'fantastical', 'microsoft']);
});
