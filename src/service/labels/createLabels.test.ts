/*
 * Drives labels through the bridge of one test bed: cases make labels and meetings, apply or
 * reject links, run passes with `findMoreForLabel`, and compare link states and pushed events.
 * That call runs the pending pass and waits for it, so only the case on debouncing needs fake
 * timers. Each case counts on an empty store and an empty `pushed` at its start, as the first
 * label is expected to have id 1.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { invited, labelsTestBed } from './testing/labelsTestBed.ts';

const { storage, bridge, call, pushed, vectors, addLabel, addMeeting, noteChanged, states } = labelsTestBed();

const withAnn = (count: number, title = 'Budget') =>
  Array.from({ length: count }, () => addMeeting(title, { participants: invited('ann@acme.test') }));

/**
 * Takes the reason and both times as well as the state, so that comparing two readings also shows
 * a link rewritten to the same state.
 */
const linkRows = () =>
  storage.database
    .sql('SELECT note_id, state, source, score, reason, confirmed_at, created_at FROM note_labels ORDER BY 1')
    .all();

// The one label here gets id 1, so 2 is the missing one, and the text '1' is not taken for it. '
// ACME   corp' clashes with 'Acme Corp' because neither case nor spacing makes a name different.
// An empty list of notes is refused although its label exists.
it.each<[string, ...unknown[]]>([
  ['LABEL_NAME_REQUIRED', 'createLabel', { name: '  ' }],
  ['LABEL_NAME_REQUIRED', 'createLabel', null],
  ['LABEL_NAME_TOO_LONG', 'createLabel', { name: 'x'.repeat(49) }],
  ['LABEL_NAME_TAKEN', 'createLabel', { name: ' ACME   corp' }],
  ['LABEL_COLOR_INVALID', 'updateLabel', 1, { name: 'Other', color: 'pink' }],
  ['LABEL_NOT_FOUND', 'updateLabel', '1', { name: 'Other' }],
  ['LABEL_NOT_FOUND', 'deleteLabel', 2],
  ['LABEL_NOT_FOUND', 'mergeLabels', 1, 2],
  ['LABEL_NOT_FOUND', 'applyLabel', [], 1],
  ['LABEL_MERGE_SAME', 'mergeLabels', 1, 1],
  ['LABEL_FEATURE_INVALID', 'setLabelFeatureExcluded', 1, '', true],
  ['LABEL_DOMAIN_INVALID', 'acceptLabelProposal', { domain: 'gmail.com', name: 'Mail' }],
])('answers %s to %s, and changes and announces nothing', async (error, member, ...values) => {
  await addLabel('Acme Corp');
  const before = await bridge.getLabels();
  expect(await call(String(member), ...values)).toEqual({ success: false, error });
  // Events go out after the answer, so one sent by mistake would be missed without this turn.
  await nextTurn();
  expect([await bridge.getLabels(), pushed]).toEqual([before, [['onLabelsChanged', { reason: 'created' }]]]);
});

it('edits only what a patch names, and gives new labels the rarest colour', async () => {
  await addLabel('First');
  const { label } = await bridge.createLabel({
    name: 'acme',
    description: 'x'.repeat(300),
    kbSpace: ' work ',
  });
  // 'Acme' clashes with no name but the label's own, an empty space is stored as null, and the
  // description, cut from 300 to 280 characters at creation, stays.
  expect(
    (await bridge.updateLabel(label?.id ?? 0, { name: 'Acme', kbSpace: '', autoApply: false })).label,
  ).toMatchObject({
    name: 'Acme',
    color: 'sage',
    description: 'x'.repeat(280),
    kb_space: null,
    auto_apply: false,
  });
});

it('suggests from three examples, applies from five, and withdraws what it no longer believes', async () => {
  const id = await addLabel('Acme');
  const notes = withAnn(7);
  await bridge.applyLabel(notes.slice(0, 3), id);
  expect(await bridge.findMoreForLabel(id)).toEqual({ success: true, labeled: 0, suggested: 4 });

  // Three rejections against three examples are enough to withdraw the open suggestion on the
  // seventh note.
  const { previous = [] } = await bridge.rejectLabel(notes.slice(3, 6), id);
  await bridge.findMoreForLabel(id);
  expect(states(id, notes.slice(3))).toEqual(['rejected', 'rejected', 'rejected', 'none']);

  await bridge.restoreLabelLinks(previous);
  await bridge.setLabelSettings({ autoApply: false });
  await bridge.applyLabel(notes.slice(3, 5), id);
  await bridge.findMoreForLabel(id);
  expect(states(id, notes.slice(5))).toEqual(['suggested', 'suggested']);

  await bridge.setLabelSettings({ autoApply: true });
  expect(await bridge.findMoreForLabel(id)).toEqual({ success: true, labeled: 2, suggested: 0 });
  expect(states(id, notes.slice(5))).toEqual(['auto', 'auto']);
  // The applied count takes in the automatic links, 5 + 2 = 7, but only the user's five are
  // examples.
  expect(await bridge.getLabels()).toMatchObject([{ applied_count: 7, unconfirmed_count: 2, examples: 5 }]);
  expect(await bridge.explainLabel(id)).toMatchObject({ examples: 5, canAutoApply: true });
});

it('never overwrites what the user decided while a pass waited', async () => {
  const id = await addLabel('Acme');
  const notes = withAnn(7);
  await bridge.applyLabel(notes.slice(0, 5), id);
  // The pass asks for vectors after reading the links and before writing, so this rejection
  // contradicts a decision made from the older links. The error also shows that a pass goes on
  // without vectors.
  vectors.getVectors = async () => {
    await bridge.rejectLabel(notes.slice(5, 6), id);
    throw new Error('The index is away');
  };
  await bridge.findMoreForLabel(id);
  expect(states(id, notes.slice(5))).toEqual(['rejected', 'auto']);
});

it('decides on the other notes when one is deleted for good while a pass waits', async () => {
  const id = await addLabel('Acme');
  const notes = withAnn(5);
  await bridge.applyLabel(notes.slice(0, 3), id);
  vectors.getVectors = async () => {
    // The pass still holds the deleted note; whatever it decides there has to be dropped without
    // losing the decision on the fifth note.
    storage.database.deletedNotes.hardDeleteNotes(notes.slice(3, 4));
    return null;
  };
  await bridge.findMoreForLabel(id);
  expect(states(id, notes.slice(3))).toEqual(['none', 'suggested']);
});

it('undoes exactly, and a pass that finds nothing new tells nobody', async () => {
  const id = await addLabel('Acme');
  const notes = withAnn(4);
  const other = addMeeting('Lunch');
  await bridge.applyLabel(notes.slice(0, 3), id);
  await bridge.findMoreForLabel(id);
  const before = linkRows();
  // Covers three links already applied, one suggested and one note with no link, so undoing has to
  // remove a link as well as put states back.
  const { previous = [] } = await bridge.applyLabel([...notes, other], id);
  expect(await bridge.restoreLabelLinks(previous)).toEqual({ success: true, restored: 5 });
  await nextTurn();
  pushed.length = 0;
  await bridge.findMoreForLabel(id);
  expect([linkRows(), pushed]).toEqual([before, []]);
});

it('looks at changed notes once they have come to rest, and at those alone', async () => {
  const id = await addLabel('Acme');
  await bridge.applyLabel(withAnn(3), id);
  // Uses up the pending pass over all notes, which would otherwise reach the third new note too.
  await bridge.findMoreForLabel(id);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const notes = withAnn(3);
  // The second change comes at 2000 ms and starts the 2500 ms wait again, so at 4000 ms nothing
  // has run and at 4500 ms both notes are judged.
  for (const noteId of notes.slice(0, 2)) {
    noteChanged(noteId);
    await vi.advanceTimersByTimeAsync(2000);
  }
  expect(states(id, notes)).toEqual(['none', 'none', 'none']);
  await vi.advanceTimersByTimeAsync(500);
  expect(states(id, notes)).toEqual(['suggested', 'suggested', 'none']);
});

it('suggests a label from the calendar on its meetings, where no pass takes it away', async () => {
  const notes = [...withAnn(3), addMeeting('Lunch')];
  expect(await bridge.getLabelProposals()).toEqual([{ domain: 'acme.test', name: 'Acme', count: 3 }]);
  const { label, suggested } = await bridge.acceptLabelProposal({ domain: ' ACME.test', name: '' });
  // The new label has no applied example, yet the pass leaves its calendar suggestions alone.
  await bridge.findMoreForLabel(label?.id ?? 0);
  expect([label?.name, suggested, await bridge.getLabelProposals()]).toEqual(['Acme', 3, []]);
  expect(states(label?.id ?? 0, notes)).toEqual(['suggested', 'suggested', 'suggested', 'none']);
});

// The user's decision beats the classifier's whichever side it is on; of two by the user applied
// wins, and of two by the classifier auto wins.
it.each([
  ['applied', 'rejected', 'applied'],
  ['rejected', 'applied', 'applied'],
  ['suggested', 'rejected', 'rejected'],
  ['auto', 'rejected', 'rejected'],
  ['rejected', 'auto', 'rejected'],
  ['applied', 'auto', 'applied'],
  ['auto', 'suggested', 'auto'],
])('merges a link that is %s into one that is %s as %s', async (source, target, merged) => {
  const [sourceId, targetId, noteId] = [await addLabel('A'), await addLabel('B'), addMeeting('Budget')];
  const set = async (labelId: number, state: string) => {
    if (state === 'applied') return bridge.applyLabel([noteId], labelId);
    if (state === 'rejected') return bridge.rejectLabel([noteId], labelId);
    const action = state === 'auto' ? 'auto' : 'suggest';
    return storage.database.labelPasses.writeLabelDecisions([
      { noteId, labelId, action, score: 1, reason: { origin: 'classifier', signals: [] } },
    ]);
  };
  await set(sourceId, source);
  await set(targetId, target);
  await bridge.setLabelFeatureExcluded(sourceId, 'topic', true);
  await bridge.mergeLabels(sourceId, targetId);
  expect(states(targetId, [noteId])).toEqual([merged]);
  expect(await bridge.getLabels()).toMatchObject([{ name: 'B', excluded_features: ['topic'] }]);
});

it('counts no note in the trash, keeps its labels for a restore, and forgets them with it', async () => {
  const id = await addLabel('Acme');
  const [noteId, { deletedNotes }] = [addMeeting('Budget'), storage.database];
  await bridge.applyLabel([noteId], id);
  deletedNotes.deleteNotes([noteId]);
  // A note in the trash is passed over without an error, so its applied link survives.
  expect(await bridge.rejectLabel([noteId], id)).toEqual({ success: true, noteIds: [], previous: [] });
  expect([await bridge.getLabels(), await bridge.getLabelNotes(id)]).toMatchObject([
    [{ applied_count: 0 }],
    [],
  ]);
  expect(states(id, [noteId])).toEqual(['applied']);
  deletedNotes.hardDeleteNotes([noteId]);
  expect(linkRows()).toEqual([]);
});
