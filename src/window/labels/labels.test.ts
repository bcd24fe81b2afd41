/*
 * Follows labels through the store, the chips on a note, the search filter, the reasons in words
 * and the review. The store is shared by the whole module and keeps its state, so the first test
 * relies on finding it empty; the others pass in all their data.
 */
import { describe, expect, test } from 'vitest';
import type { LabelItem, LabelReviewItem, NoteLabelLink } from '../../shared/bridge/labelRecords.ts';
import { pickLeastUsedColor } from '../../shared/labels/labelColors.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { i18n } from '../settings/index.ts';
import { noteChipSummary } from './labelChips.ts';
import { parseLabelQuery } from './labelQuery.ts';
import { formatReasonList } from './labelReasons.ts';
import { createReviewState, type ReviewAction, reviewReducer } from './labelReview.ts';
import { applyLabelLinks, loadNoteLinks, refreshLabels, useLabelStore } from './labelStore.ts';

test('the store keeps what it knows where a read fails, and asks for many notes in batches', async () => {
  let service = fakeService({ getLabels: () => Promise.reject(new Error('The database is closed')) });
  expect(await refreshLabels()).toEqual([]);
  service.stop();

  const link = { label_id: 1 } as NoteLabelLink;
  service = fakeService({
    getLabels: () => [{ id: 1 } as LabelItem],
    getLabelsForNotes: () => ({ 2500: [link] }),
    applyLabel: () => ({ success: true }),
  });
  // Zero, negative and broken ids are dropped before batching, which leaves 2500 ids and so
  // requests of 2000 and 500.
  await loadNoteLinks([0, -1, 1.5, ...Array.from({ length: 2500 }, (_, index) => index + 1)]);
  expect(service.calls.map(([, ids]) => (ids as number[]).length)).toEqual([2000, 500]);
  // A successful write reads the labels and the links of note 1 again, which is what sets "loaded"
  // after the failed read.
  await applyLabelLinks([1], 1);
  // The service said nothing about note 1, and the store records that as an empty list, so the
  // note counts as known.
  expect(useLabelStore.getState()).toMatchObject({
    loaded: true,
    labels: [{ id: 1 }],
    linksByNote: { 1: [], 2500: [link] },
  });
  service.stop();
});

test('a note shows its first applied labels by name, and no suggestion', () => {
  const links = [
    { name: 'C', state: 'applied' },
    { name: 'Aa', state: 'suggested' },
    { name: 'B', state: 'applied', source: 'auto' },
    { name: 'A', state: 'applied' },
  ] as NoteLabelLink[];
  // Two chips are shown by default. C is the one hidden; the suggestion Aa is not counted at all.
  expect(noteChipSummary(links)).toMatchObject({
    chips: [
      { name: 'A', kind: 'applied' },
      { name: 'B', kind: 'auto' },
    ],
    hidden: 1,
  });
});

test('a new label gets the rarest colour, and a suggestion its reasons in words', () => {
  // Slate and clay are taken once each, and pink is no colour of the palette.
  expect(pickLeastUsedColor([{ color: 'slate' }, { color: 'clay' }, { color: 'pink' }])).toBe('sage');
  const signals = (['domain', 'speaker', 'topic', 'app'] as const).map((kind) => ({
    kind,
    feature: '',
    label: 'X',
  }));
  // Only the first three clues are named, so "app" is left out. None has a count, hence 1 for the
  // domain and 0 for the topic.
  expect(formatReasonList(signals, i18n.t)).toBe('1 invitee from X · X spoke · Reads like 0 labeled notes');
});

// "acme" finds Acme although Acme West begins the same way, because an exact name wins. "ac" fits
// both and is exact for neither, so no label is chosen, yet the token is still reported.
test.each([
  ['budget LABEL:acme now', 'acme', 'Acme', 'budget now'],
  ['label:"acme west" rest', 'acme west', 'Acme West', 'rest'],
  ['label:be', 'be', 'Beta', ''],
  ['label:ac', 'ac', undefined, ''],
  ['label:', '', undefined, ''],
  ['nolabel:acme', null, undefined, 'nolabel:acme'],
])('the search %j', (query, ...parsed) => {
  const { token, label, text } = parseLabelQuery(query, [
    { name: 'Acme' },
    { name: 'Acme West' },
    { name: 'Beta' },
  ]);
  expect([token, label?.name, text]).toEqual(parsed);
});

describe('a review of three suggestions', () => {
  const items = [1, 2, 3].map((noteId) => ({ noteId, labelId: 1 }) as LabelReviewItem);
  const yes = { type: 'decide', decision: 'accepted' } as const;
  const no = { type: 'decide', decision: 'dismissed' } as const;
  const skip = { type: 'decide', decision: 'skipped' } as const;

  // Each row gives the actions, then the cursor and the decisions expected. In the third, the
  // first item is accepted, revisited and dismissed; the undo brings back "accepted" and the
  // cursor 0.
  test.each<[string, ReviewAction[], number, object]>([
    ['ends behind the last', [skip, yes, no], 3, { '1:1': 'skipped', '2:1': 'accepted', '3:1': 'dismissed' }],
    [
      'goes back to what was skipped',
      [yes, skip, no, { type: 'revisit-skipped' }],
      1,
      { '1:1': 'accepted', '3:1': 'dismissed' },
    ],
    [
      'undoes a second answer to the first',
      [yes, { type: 'move', delta: -1 }, no, { type: 'undo' }],
      0,
      { '1:1': 'accepted' },
    ],
    ['takes back what was not stored', [yes, no, { type: 'failed', key: '1:1' }], 0, { '2:1': 'dismissed' }],
  ])('%s', (_what, actions, ...expected) => {
    // The reducer is pure, so a whole session can be folded from a list of actions without a view
    // or a service.
    const { cursor, decisions } = actions.reduce(reviewReducer, createReviewState(items));
    expect([cursor, decisions]).toEqual(expected);
  });
});
