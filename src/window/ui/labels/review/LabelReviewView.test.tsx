/*
 * Runs the whole review view against a fake service and checks both what is on the screen and
 * which writes reach the service, in which order. The helper renders the view with default answers
 * that a test can replace, and returns a keyboard and the list of writes. Since reviewing is
 * asynchronous, tests wait for a note's title before they press the next key.
 */
import { render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { LabelReviewItem } from '../../../../shared/bridge/labelRecords.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { madeLabel } from '../../../labels/testing/madeLabel.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { LabelReviewView } from './LabelReviewView.tsx';

/**
 * The smallest item the card can show. The title carries the note's id, so "Note 2" on the screen
 * tells which question is open.
 */
const question = (noteId: number, labelId = 1): LabelReviewItem => ({
  noteId,
  labelId,
  labelName: `Label ${labelId}`,
  labelColor: 'sage',
  title: `Note ${noteId}`,
  noteType: 'meeting',
  folderId: null,
  spaceId: 1,
  createdAt: '2024-05-01 10:00:00',
  startedAt: null,
  durationMs: 0,
  people: [],
  peopleCount: 0,
  preview: null,
  previewSource: null,
  peek: [],
  score: 0.8,
  origin: 'classifier',
  signals: [],
});

/**
 * Answers for applying and rejecting alike, and only for the first note of the list. Its previous
 * entries are what an undo is expected to hand back to restoreLabelLinks.
 */
const stored = ([noteId = 0]: number[], labelId: number) => ({
  success: true,
  previous: [{ noteId, labelId, previous: null }],
});

/**
 * The answers of a test are spread last and so win over the defaults. A labelId of null reviews
 * the whole queue.
 */
function review(answers: Parameters<typeof fakeService>[0], labelId: number | null = null) {
  const service = fakeService({
    getLabels: () => [madeLabel(1, 'Label 1'), madeLabel(2, 'Label 2')],
    getLabelReviewQueue: () => [question(1), question(2)],
    applyLabel: stored,
    rejectLabel: stored,
    restoreLabelLinks: () => ({ success: true }),
    ...answers,
  });
  onTestFinished(service.stop);
  render(
    <ToastProvider>
      <LabelReviewView labelId={labelId} />
    </ToastProvider>,
  );
  return {
    keys: userEvent.setup().keyboard,
    // Reads are left out, so a test may compare the exact list of writes however often the view
    // reads.
    writes: () => service.calls.filter(([name]) => !name.startsWith('get')),
  };
}

it('finds the suggestions of a label that lies beyond the limit of the whole queue', async () => {
  // Notes 1 to 500, so note 900 is found only if the view passes the label's id on to the queue.
  const others = Array.from({ length: 500 }, (_, index) => question(index + 1));
  review({ getLabelReviewQueue: (id) => (id ? [question(900, 2)] : others) }, 2);
  await screen.findByText('Note 900');
});

it('says that the queue could not be read, and tries again', async () => {
  // Fails once and then answers, so only a second read can bring up the note.
  const getLabelReviewQueue = vi
    .fn()
    .mockRejectedValueOnce(new Error('closed'))
    .mockResolvedValue([question(1)]);
  review({ getLabelReviewQueue });
  await userEvent.click(await screen.findByRole('button', { name: /again|retry/i }));
  await screen.findByText('Note 1');
});

it('asks again when an answer was not stored', async () => {
  const { keys } = review({ applyLabel: () => ({ success: false, error: 'LABEL_NOT_FOUND' }) });
  await screen.findByText('Note 1');
  await keys('y');
  await screen.findByText('Couldn’t save the label');
  await screen.findByText('Note 1');
  // The failed answer must not count as done, and the total must stay at 2.
  expect(screen.getByText('0 of 2 done')).toBeDefined();
});

it('answers one question for a double click', async () => {
  const { writes } = review({});
  await userEvent.dblClick(await screen.findByRole('button', { name: /Label 1/ }));
  await screen.findByText('Note 2');
  // Had the second click counted, there would be a second write, for note 2.
  expect(writes()).toEqual([['applyLabel', [1], 1]]);
});

it('lets no slow undo overtake the answer that follows it', async () => {
  let finishApplying = () => {};
  // The executor runs at once, so finishApplying is already the real resolver when the keys are
  // pressed. Until it is called, the first write stays pending.
  const applying = new Promise<void>((resolve) => (finishApplying = resolve));
  const { keys, writes } = review({ applyLabel: (ids, id) => applying.then(() => stored(ids, id)) });
  await screen.findByText('Note 1');
  // Accept, undo and dismiss, all pressed while the first write still waits.
  await keys('y{Control>}z{/Control}n');
  finishApplying();
  // The undo needs the previous links from the first reply, and the dismissal has to come after
  // the undo. In another order the note could end with the wrong link.
  await waitFor(() =>
    expect(writes()).toEqual([
      ['applyLabel', [1], 1],
      ['restoreLabelLinks', [{ noteId: 1, labelId: 1, previous: null }]],
      ['rejectLabel', [1], 1],
    ]),
  );
});

it('returns to a question that was passed over, and adds another label before the end', async () => {
  const { keys, writes } = review({});
  await screen.findByText('Note 1');
  // The arrow passes over note 1 without an answer, and the skip then settles note 2. Note 1 is
  // the only one left open, so the review comes back to it.
  await keys('{ArrowRight}s');
  await screen.findByText('Note 1');
  await keys('a');
  await screen.findByRole('option', { name: 'Label 2' });
  // The letter goes into the picker as text, and Enter takes label 2.
  await keys('l{Enter}');
  await screen.findByRole('button', { name: 'Go back to 1 skipped' });
  // Label 1 from the accepted question comes first, then label 2 from the picker, both for note 1.
  await waitFor(() =>
    expect(writes()).toEqual([
      ['applyLabel', [1], 1],
      ['applyLabel', [1], 2],
    ]),
  );
});
