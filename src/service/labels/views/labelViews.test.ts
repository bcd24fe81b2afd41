/*
 * Runs the label page and the review queue through the bridge against a small set of notes, made
 * anew for each test. Three notes carry the label and a fourth, with matching text, does not, so a
 * query that forgets the label shows up as an extra row. The expected numbers all follow from the
 * transcript and actions below. Only the peek is tested as a plain function.
 */
import { beforeEach, expect, it } from 'vitest';
import type { LabelListFilters } from '../../../shared/bridge/labelRecords.ts';
import { invited, labelsTestBed } from '../testing/labelsTestBed.ts';
import { transcriptPeek } from './reviewQueue.ts';

const { storage, bridge, addLabel, addMeeting } = labelsTestBed();

/**
 * The mic speaks for 30 of 120 seconds and the other voice for 90, which gives that voice the
 * share 0.75 and the overview its 120 seconds.
 */
const TRANSCRIPT = JSON.stringify([
  { text: 'Shall we begin?', source: 'mic', timestamp: 0, endTimestamp: 30 },
  { text: 'Yes, with the budget.', source: 'system', speaker: 'speaker_0', timestamp: 30, endTimestamp: 120 },
]);

/**
 * Stored out of time order with one of them done, so a right answer leaves two and puts 40 before
 * 90.
 */
const ACTIONS = [
  { id: 'late', text: 'Send the offer', start: 90, owner: 'Ann' },
  { id: 'done', text: 'Book a room', start: 50 },
  { id: 'early', text: 'Call Bo', start: 40 },
];

let labelId: number;
let talk: number;

beforeEach(async () => {
  labelId = await addLabel('Acme');
  talk = addMeeting(
    'Talk',
    { transcript: TRANSCRIPT, participants: invited('ann@acme.test') },
    '2024-05-03 00:00:00',
  );
  const meta = {
    insights: { chapters: [{ start: 0, title: 'Budget' }], actions: ACTIONS },
    actionsDone: ['done'],
  };
  storage.database.sql('UPDATE notes SET transcript_meta = ? WHERE id = ?').run(JSON.stringify(meta), talk);
  // The titles differ at the percent sign: a `%` taken as a wildcard would find both. They share a
  // default date, so the later note, with the higher id, lists first.
  const others = [addMeeting('100% sure', { content: 'Pineapples' }), addMeeting('1000 more')];
  addMeeting('Without the label', { content: 'Pineapples' });
  await bridge.applyLabel([talk, ...others], labelId);
});

// Both date rows use the exact moment of the talk: `from` includes it and `to` leaves it out. The
// word 'yesterday' is no date, so that filter falls away while `openActions` still applies. Each
// case also checks that the id list agrees with the page, in the same order.
it.each<[LabelListFilters, string[]]>([
  [{}, ['Talk', '1000 more', '100% sure']],
  [{ query: '%' }, ['100% sure']],
  [{ query: 'pineap' }, ['100% sure']],
  [{ query: 'apples' }, ['100% sure']],
  [{ from: '2024-05-03' }, ['Talk']],
  [{ to: '2024-05-03' }, ['1000 more', '100% sure']],
  [{ to: 'yesterday', openActions: true }, ['Talk']],
  [{ unnamed: true }, ['Talk']],
  [{ person: 'email:ann@acme.test' }, ['Talk']],
  [{ person: 'email:nobody@acme.test' }, []],
])('lists by %j', async (filters, titles) => {
  const { items, total } = await bridge.getLabelNotesPage(labelId, { filters });
  expect([items.map(({ title }) => title), total]).toEqual([titles, titles.length]);
  expect(await bridge.getLabelNoteIds(labelId, filters)).toEqual(items.map(({ id }) => id));
});

it('pages by key, so that a note that joins at the top repeats no row', async () => {
  const first = await bridge.getLabelNotesPage(labelId, { limit: 2 });
  // The first page ended at '1000 more'. With the new note on top, an offset of 2 would show that
  // row again, whereas the key goes on to '100% sure'. The total counts the newcomer.
  await bridge.applyLabel([addMeeting('Newest', {}, '2024-06-01 00:00:00')], labelId);
  expect(await bridge.getLabelNotesPage(labelId, { limit: 2, cursor: first.nextCursor })).toMatchObject({
    items: [{ title: '100% sure', link: { source: 'user' } }],
    nextCursor: null,
    total: 4,
  });
});

it.each([
  ['pine', ['100% sure']],
  ['apples', ['100% sure']],
  ['?!', []],
])("searches a label's notes for %j", async (query, titles) => {
  expect((await bridge.getLabelNotes(labelId, { query })).map(({ title }) => title)).toEqual(titles);
});

it('adds the meetings up, and lists their open actions in order', async () => {
  expect(await bridge.getLabelOverview(labelId)).toMatchObject({
    notes: 3,
    meetings: 3,
    totalSeconds: 120,
    firstAt: '2024-05-01 10:00:00',
    lastAt: '2024-05-03 00:00:00',
    people: [{ key: 'email:ann@acme.test', count: 1 }],
    openActions: 2,
    withInsights: 1,
  });
  expect(await bridge.getLabelOpenActions(labelId)).toMatchObject([
    { noteId: talk, actions: [{ id: 'early' }, { id: 'late' }] },
  ]);
});

it('shows a new name and a rewritten transcript at once', async () => {
  const details = async () => (await bridge.getLabelNoteDetails([talk]))[talk];
  expect(await details()).toMatchObject({
    unnamed: 1,
    speakers: [{ number: 1, share: 0.75 }, { you: true }],
  });
  // Only the mapping changes here, not the note, so the name must be read afresh rather than come
  // out of a cached analysis.
  storage.database.speakers.setSpeakerMapping(talk, 'speaker_0', null, 'Ann Lee');
  expect(await details()).toMatchObject({ unnamed: 0, speakers: [{ name: 'Ann Lee' }, { you: true }] });
  // Plain text has no segments: the speakers vanish and the opening words become the summary line.
  storage.database.sql('UPDATE notes SET transcript = ? WHERE id = ?').run('Only this.', talk);
  expect(await details()).toMatchObject({ speakers: [], summaryLine: 'Only this.' });
});

it('hands a review all that it shows', async () => {
  const { label } = await bridge.acceptLabelProposal({ domain: 'acme.test', name: 'Client' });
  expect(await bridge.getLabelReviewQueue(labelId)).toEqual([]);
  expect(await bridge.getLabelReviewQueue()).toMatchObject([
    {
      noteId: talk,
      labelId: label?.id,
      durationMs: 120_000,
      people: [{ name: null, email: 'ann@acme.test' }],
      previewSource: 'transcript',
      peek: [{ you: true }, { you: false, speaker: null, text: 'Yes, with the budget.' }],
      origin: 'calendar',
      signals: [{ kind: 'domain', count: 1 }],
    },
  ]);
});

it('peeks at four turns, and cuts long ones', () => {
  // Neighbouring lines of one speaker join, so the seven lines make the turns a, b, a, bb, a, and
  // the fifth is left out.
  const lines = [...'ababbab'].map((name) => ({ text: name, speakerName: name }));
  expect(transcriptPeek(JSON.stringify(lines)).map(({ text }) => text)).toEqual(['a', 'b', 'a', 'b b']);
  // Of 300 characters 219 remain, which with the ellipsis makes the limit of 220.
  expect(transcriptPeek('x'.repeat(300))).toEqual([
    { speaker: null, you: false, text: `${'x'.repeat(219)}…` },
  ]);
});
