/*
 * Drives the whole label page through its buttons and tabs against a fake service, and checks what
 * the user reads and which calls reach the service. A helper fills the label store, starts the
 * service with harmless answers that a test can override, and renders the page. The tests cover
 * bulk reprocessing, moving with undo, ticking open actions and a refused edit.
 */
import { render, screen, waitFor, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, it, onTestFinished } from 'vitest';
import type { LabelItem, LabelListItem } from '../../../../shared/bridge/labelRecords.ts';
import type { FolderItem } from '../../../../shared/bridge/noteRecords.ts';
import { toNoteListItem } from '../../../../shared/notes/notePaging.ts';
import { madeNote } from '../../../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { useLabelStore } from '../../../labels/labelStore.ts';
import { madeLabel } from '../../../labels/testing/madeLabel.ts';
import { setNoteState } from '../../../notes/store/index.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { LabelView } from './LabelView.tsx';

/**
 * A link set by the user, on an otherwise default note.
 */
const listed = (id: number): LabelListItem => ({
  ...toNoteListItem(madeNote({ id })),
  link: { source: 'user', confirmed_at: null },
});

/** Each test has a label of its own: a page remembers its tab. */
function showLabel(label: LabelItem, answers: Parameters<typeof fakeService>[0]) {
  // The store must hold the label before the render, or the page would show its "gone" card.
  useLabelStore.setState({ labels: [label], loaded: true });
  const service = fakeService({
    getLabels: () => [label],
    getLabelOverview: () => null,
    getLabelNotesPage: () => ({ items: [], nextCursor: null, total: 0 }),
    getLabelNoteDetails: () => ({}),
    ...answers,
  });
  // Registered before the render, so the service is stopped even when a test fails halfway.
  onTestFinished(service.stop);
  render(
    <ToastProvider>
      <LabelView labelId={label.id} />
    </ToastProvider>,
  );
  // Turns off the library's check for pointer-events styles, which would otherwise refuse clicks
  // on elements styled with none.
  const user = userEvent.setup({ pointerEventsCheck: 0 });
  return {
    user,
    // Waits for the element to appear, so a test can press things that come up after an answer or
    // in a menu.
    press: async (name: string | RegExp, role = 'button') =>
      user.click(await screen.findByRole(role, { name })),
    // Gives the arguments of the calls to one member, without its name, in the order they were
    // made.
    callsOf: (member: string) =>
      service.calls.filter(([name]) => name === member).map(([, ...values]) => values),
  };
}

// One row is loaded while three ids exist, so "3 selected" proves that the ids came from the
// service. Note 2 is rejected, which leaves 2 queued and 1 reported. The applied count must be
// above 0 for the Edit button to show.
it('selects the notes beyond the loaded page too, and counts those that could not be queued', async () => {
  const { press } = showLabel(madeLabel(1, 'Acme', { applied_count: 3 }), {
    getLabelNotesPage: () => ({ items: [listed(1)], nextCursor: { when: '', id: 1 }, total: 3 }),
    getLabelNoteIds: () => [1, 2, 3],
    reprocessMeetingNote: (id) =>
      id === 2 ? Promise.reject(new Error('no audio')) : { success: true, queued: true },
  });
  await press('Edit');
  await press('Select all 3');
  await screen.findByText('3 selected');
  await press('Reprocess');
  // Looks inside the dialog, since the bar has a button of the same name.
  await userEvent.click(
    within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Reprocess' }),
  );
  await screen.findByText('Queued 2 meetings to reprocess');
  expect(screen.getByText(/^1 couldn’t be queued/)).toBeDefined();
});

// The target folder carries a shared space id, which is what brings up the hint that others can
// read the notes. The seen list records holds, moves and releases in one sequence, so their order
// can be checked across notes.
it('holds notes that are moved where others read until that can no longer be taken back', async () => {
  const seen: string[] = [];
  setNoteState({ folders: [{ id: 5, name: 'Launch', space_id: 1, shared_space_id: 'team' } as FolderItem] });
  const { press } = showLabel(madeLabel(4, 'Acme', { applied_count: 2 }), {
    getLabelNotesPage: () => ({ items: [listed(1), listed(2)], nextCursor: null, total: 2 }),
    getLabelNoteIds: () => [1, 2],
    getNote: (id) => madeNote({ id, folder_id: 3 }),
    syncHoldNote: (id, isHeld) => void seen.push(`${isHeld ? 'hold' : 'release'} ${id}`),
    updateNote: (id, { folder_id }) => {
      seen.push(`${id} to ${folder_id}`);
      return { success: true };
    },
  });
  await press('Edit');
  await press('Select all 2');
  await press('Move to folder');
  await press('Launch', 'menuitem');
  await screen.findByText('Others can read this');
  // Both holds must come before the first move. Taking the entries out with splice leaves the next
  // check with just what Undo causes: back to folder 3, where getNote says the notes were, and
  // then the release.
  expect(seen.splice(0)).toEqual(['hold 2', 'hold 1', '2 to 5', '1 to 5']);
  await press('Undo');
  await waitFor(() => expect(seen).toEqual(['2 to 3', '1 to 3', 'release 2', 'release 1']));
});

// getNote answers with an unchanged note each time, so the second write does not contain the first
// action and is refused. One unticked checkbox must remain: the stored action is gone and the
// refused one is back.
it('takes a ticked action off the list, and leaves one that was not stored', async () => {
  const actions = ['Call Bo', 'Send it'].map((text) => ({ id: text, text, start: 5, owner: null }));
  const { press } = showLabel(madeLabel(2, 'Acme'), {
    getLabelOpenActions: () => [{ noteId: 1, spaceId: 1, folderId: null, title: 'Talk', when: '', actions }],
    getNote: () => madeNote({ id: 1 }),
    updateNoteTranscriptMeta: (_id, { actionsDone }) =>
      actionsDone?.includes('Call Bo') ? { success: true } : { success: false, error: 'no' },
  });
  await press(/^Open actions/, 'tab');
  await press('Mark done: Call Bo', 'checkbox');
  await press('Mark done: Send it', 'checkbox');
  await screen.findByText('Couldn’t mark the action done');
  expect(screen.getAllByRole<HTMLInputElement>('checkbox').map(({ checked }) => checked)).toEqual([false]);
});

// The label's space is not among the known ones, which brings up the warning. The refusal must
// then appear as an alert in the editor.
it('keeps the editor open on a refusal, and stores a space by its slug', async () => {
  const { user, press, callsOf } = showLabel(madeLabel(3, 'Acme', { kb_space: 'gone' }), {
    getKbSpacesHint: () => ({ available: true, spaces: [{ id: '1', slug: 'work', name: 'At work' }] }),
    updateLabel: () => ({ success: false, error: 'LABEL_NAME_TAKEN' }),
  });
  await press('Knowledge base space: gone');
  await screen.findByText('Not a known quillary space.');
  await user.selectOptions(screen.getByRole('combobox'), 'At work');
  await press('Save');
  await waitFor(() =>
    expect(screen.getByRole('alert').textContent).toBe('A label with that name already exists.'),
  );
  // Expects exactly one call, with the slug "work" and not the id "1" or the name on show.
  expect(callsOf('updateLabel')).toMatchObject([[3, { name: 'Acme', kbSpace: 'work' }]]);
});
