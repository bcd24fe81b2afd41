/*
 * Checks the small decisions behind choosing and filtering labels: which options a query offers,
 * how a space is recognised, how proposals are coloured, where a date range begins and ends, and
 * that concurrent ticks are not lost. All but the last call plain functions with fixed input; the
 * last needs a fake service that holds the note's data.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { madeNote } from '../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { groupSpaces, isKnownSpace, resolveSpaceValue } from './kbSpaces.ts';
import { buildLabelPickerOptions } from './labelPickerOptions.ts';
import { labelRangeBounds } from './page/labelFilters.ts';
import { markActionDone } from './page/markActionDone.ts';
import { madeLabel } from './testing/madeLabel.ts';
import { seedProposalRows } from './useLabelProposals.ts';

/**
 * Zoo was used after Acme, and Big Acme has no date here, so the order by use differs from the
 * order by name.
 */
const LABELS = [
  madeLabel(1, 'Big Acme'),
  madeLabel(2, 'Acme', { last_used_at: '2024-05-01 10:00:00' }),
  madeLabel(3, 'Zoo', { last_used_at: '2024-05-02 10:00:00' }),
];

it.each([
  ['  ', ['Zoo', 'Acme', 'Big Acme']],
  ['ac', ['Acme', 'Big Acme', '+ac']],
  ['ACME', ['Acme', 'Big Acme']],
  ['big   acme', ['Big Acme']],
  [' new   one ', ['+new one']],
])('offers for %j the labels %j', (query, names) => {
  const options = buildLabelPickerOptions(LABELS, query);
  expect(options.map((option) => (option.kind === 'label' ? option.label.name : `+${option.name}`))).toEqual(
    names,
  );
});

// The second space has neither slug nor name, so its id has to serve as both value and label.
it('knows a space by any of its names, and stores its slug', () => {
  const spaces = [
    { id: '1', slug: 'work', name: 'At work' },
    { id: '2', slug: null, name: null, private: true },
  ];
  expect(
    [' at WORK', 'other ', ''].map((text) => [resolveSpaceValue(text, spaces), isKnownSpace(text, spaces)]),
  ).toEqual([
    ['work', true],
    ['other', false],
    ['', true],
  ]);
  expect(groupSpaces(spaces)).toEqual({
    privateSpaces: [{ value: '2', label: '2' }],
    otherSpaces: [{ value: 'work', label: 'At work' }],
  });
});

it('gives each proposal another colour', () => {
  const proposals = ['a', 'b'].map((name) => ({ domain: `${name}.test`, name, count: 3 }));
  expect(seedProposalRows(proposals, LABELS).map(({ color }) => color)).toEqual(['sage', 'clay']);
});

// The upper bound is the start of the day after "to". Berlin moves its clocks forward on
// 2024-03-31, so that day runs from 23:00 to 22:00 UTC and lasts only 23 hours.
it.each([
  [{ range: '30d', from: null, to: null }, '2024-03-01 23:00:00', null],
  [{ range: 'year', from: null, to: null }, '2023-12-31 23:00:00', null],
  [{ range: 'custom', from: '2024-03-31', to: '2024-03-31' }, '2024-03-30 23:00:00', '2024-03-31 22:00:00'],
  [{ range: 'custom', from: null, to: '2024-02-10' }, null, '2024-02-10 23:00:00'],
] as const)("bounds %j by the user's own days, also as the clocks change", (filters, from, to) => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(labelRangeBounds(filters, new Date('2024-03-31T12:00:00Z'))).toEqual({ from, to });
});

it('keeps both of two ticks that are made at once', async () => {
  let meta = '{}';
  const service = fakeService({
    getNote: () => madeNote({ id: 1, transcript_meta: meta }),
    // The patch replaces all that was stored, so a second tick that had read the old "{}" would
    // wipe out the first.
    updateNoteTranscriptMeta(_id, patch) {
      meta = JSON.stringify(patch);
      return { success: true };
    },
  });
  onTestFinished(service.stop);
  await Promise.all([markActionDone(1, 'a'), markActionDone(1, 'b')]);
  expect(JSON.parse(meta)).toEqual({ actionsDone: ['a', 'b'] });
});
