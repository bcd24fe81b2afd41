import { expect, it } from 'vitest';
import type { ClassifiedLink } from '../../storage/labels/labelPasses.ts';
import { decideForNote } from './decideForNote.ts';
import { nameFromDomain, proposeDomainLabels } from './domainProposals.ts';
import { explainLabel, trainLabelModels } from './labelModels.ts';
import { nearestKnown } from './nearestKnown.ts';
import { extractNoteFeatures, type NoteFeatures } from './noteFeatures.ts';

const meeting = (title: string, ...addresses: string[]) =>
  extractNoteFeatures({ title, participants: JSON.stringify(addresses.map((email) => ({ email }))) });

const label = (id: number, excluded: string[] = []) => ({
  id,
  name: `L${id}`,
  auto_apply: true,
  excluded_features: excluded,
});

const link = (noteId: number, labelId: number, more: Partial<ClassifiedLink> = {}): ClassifiedLink => ({
  noteId,
  labelId,
  state: 'applied',
  source: 'user',
  confirmed: true,
  origin: 'classifier',
  ...more,
});

/** Each label is on `yes` such notes and was refused on `no` more. */
async function taught(features: NoteFeatures, yes: number, no = 0, labels = [label(1)]) {
  const notes = Array.from({ length: yes + no }, (_, index) => ({ id: index + 1, features }));
  const links = labels.flatMap(({ id }) =>
    notes.map((note) => link(note.id, id, note.id > yes ? { state: 'rejected' } : {})),
  );
  return (await trainLabelModels(labels, notes, links)).models;
}

const decide = (
  features: NoteFeatures,
  models: Awaited<ReturnType<typeof taught>>,
  links: ClassifiedLink[] = [],
  near: number[] = [],
) =>
  decideForNote({ features, neighbours: () => near }, models, links, { autoApply: true }).map(
    ({ action, score }) => `${action} ${score}`,
  );

it.each([
  ['Weekly Sync 3/14', ['title:weekly sync']],
  [
    'Q3 Planning – Acme/Beta 14.03',
    ['title:q planning acme beta', 'word:planning', 'word:acme', 'word:beta'],
  ],
  ['客户 项目会议', ['title:客户 项目会议', 'word:客户', 'word:项目会议']],
  ['Telefonat mit Acme', ['title:telefonat mit acme', 'word:acme']],
  ['Réunion avec la banque', ['title:réunion avec la banque', 'word:banque']],
  ['14.03. (2)', []],
])('takes from the title "%s" the clues %j', (title, keys) => {
  expect([...meeting(title).keys()]).toEqual(keys);
});

it('takes clues from invitees, voices, the event and the application, and none from the user', () => {
  const participants = JSON.stringify([
    { email: ' Ann@Acme.test ', displayName: 'Ann' },
    { email: 'bo@acme.test' },
    { email: 'me@acme.test' },
    { email: 'other@me.test', self: true },
    { email: 'cy@gmail.com' },
    { email: 'room@resource.calendar.google.com' },
    { email: 'nobody' },
    null,
  ]);
  const context = {
    selfEmails: new Set(['me@acme.test']),
    speakers: [{ profileId: 4, name: 'Ann' }],
    eventTitle: 'Sync',
    app: 'Memo',
  };
  expect(Object.fromEntries(extractNoteFeatures({ title: 'Budget', participants }, context))).toEqual({
    'email:ann@acme.test': { kind: 'email', label: 'Ann' },
    'domain:acme.test': { kind: 'domain', label: 'acme.test', count: 2 },
    'email:bo@acme.test': { kind: 'email', label: 'bo@acme.test' },
    'email:cy@gmail.com': { kind: 'email', label: 'cy@gmail.com' },
    'email:room@resource.calendar.google.com': { kind: 'email', label: 'room@resource.calendar.google.com' },
    'speaker:4': { kind: 'speaker', label: 'Ann' },
    'title:sync': { kind: 'title', label: 'Sync' },
    'app:memo': { kind: 'app', label: 'Memo' },
  });
});

const ANN = meeting('', 'ann@acme.test');
const ANN_ON_BUDGET = meeting('Budget', 'ann@acme.test');

it.each([
  ['one clue on two notes', ANN, 2, 0, []],
  ['one clue on three', ANN, 3, 0, ['suggest 0.75']],
  ['a clue that is right three times in five', ANN, 3, 2, ['suggest 0.5']],
  ['a clue that is right half the time', ANN, 3, 3, []],
  ['one clue on eight', ANN, 8, 0, ['suggest 0.8889']],
  ['one clue on nine', ANN, 9, 0, ['auto 0.9']],
  ['two clues on two', ANN_ON_BUDGET, 2, 0, ['suggest 0.8667']],
  ['two clues, but only three examples', ANN_ON_BUDGET, 3, 0, ['suggest 0.9188']],
  ['two clues on five', ANN_ON_BUDGET, 5, 0, ['auto 0.9583']],
  ['two clues that were wrong once', ANN_ON_BUDGET, 9, 1, ['suggest 0.9521']],
])('decides on %s', async (_case, features, yes, no, actions) => {
  expect(decide(features, await taught(features, yes, no))).toEqual(actions);
});

it('learns nothing from what it did by itself', async () => {
  const notes = [1, 2, 3, 4].map((id) => ({ id, features: ANN }));
  const links = notes.map(({ id }) => link(id, 1, { source: 'auto', confirmed: false }));
  expect(decide(ANN, (await trainLabelModels([label(1)], notes, links)).models)).toEqual([]);
});

it('suggests two labels at most, fewer beside those of the calendar', async () => {
  const models = await taught(ANN, 3, 0, [label(1), label(2), label(3)]);
  const fromCalendar = link(9, 7, { state: 'suggested', source: 'auto', origin: 'calendar' });
  expect([decide(ANN, models).length, decide(ANN, models, [fromCalendar]).length]).toEqual([2, 1]);
});

it('passes over a clue that was switched off, and still lists it', async () => {
  const models = await taught(ANN, 3, 0, [label(1, ['email:ann@acme.test'])]);
  expect(decide(ANN, models)).toEqual(['suggest 0.675']);
  expect(models.flatMap(explainLabel).map(({ feature, excluded }) => [feature, excluded])).toEqual([
    ['email:ann@acme.test', true],
    ['domain:acme.test', false],
  ]);
});

it('lets notes that read alike back a thin clue up', async () => {
  const vectors = new Map([
    [1, [1, 0]],
    [2, [1, 0.2]],
    [3, [0, 1]],
    [9, [1, 0.19]],
  ]);
  const nearest = nearestKnown(vectors, [1, 2, 3, 4, 9]);
  expect([nearest(9), nearest(5)]).toEqual([[2, 1], []]);
  expect(decide(ANN, await taught(ANN, 2), [], nearest(9))).toEqual(['suggest 0.7778']);
  expect(decide(ANN, await taught(ANN, 2, 0, [label(1, ['topic'])]), [], nearest(9))).toEqual([]);
});

it.each([
  ['sales.example.co.uk', 'Example'],
  ['acme-rocket_works.test', 'Acme Rocket Works'],
  ['localhost', 'Localhost'],
  ['', ''],
])('names the domain "%s" "%s"', (domain, name) => {
  expect(nameFromDomain(domain)).toBe(name);
});

it('proposes the domains that recur and that no label covers', () => {
  const everybody = ['a@open.test', 'a@named.test'];
  const notes = [
    ...[1, 2, 3].map((id) => ({ id, features: meeting('', ...everybody, 'a@covered.test') })),
    ...[4, 5].map((id) => ({ id, features: meeting('', ...everybody, 'a@rare.test') })),
  ];
  expect(proposeDomainLabels(notes, [{ name: 'NAMED' }], [link(1, 1), link(2, 1)])).toEqual([
    { domain: 'open.test', name: 'Open', count: 5 },
  ]);
});
