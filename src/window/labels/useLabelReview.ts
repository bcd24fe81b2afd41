import { useEffect, useReducer, useState } from 'react';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import type { LabelLinkSnapshot, LabelReviewItem } from '../../shared/bridge/labelRecords.ts';
import { MAX_REVIEW_ITEMS } from '../../shared/labels/labelLimits.ts';
import { bridge } from '../bridge/index.ts';
import {
  createReviewState,
  currentReviewItem,
  type LabelReviewState,
  type ReviewAction,
  type ReviewCommand,
  reviewItemKey,
  reviewReducer,
} from './labelReview.ts';
import { applyLabelLinks, rejectLabelLinks, undoLabelLinks } from './labelStore.ts';
import { useLabelWrites } from './useLabelWrites.ts';

/** An answer that was sent, and what its undo puts back once the service has stored it. */
interface Write {
  key: string;
  previous?: LabelLinkSnapshot[] | undefined;
}

/** The queue of all labels has a limit, beyond which the label that was asked for may lie. */
async function loadQueue(labelId: number | null): Promise<LabelReviewItem[]> {
  const all = await bridge.getLabelReviewQueue();
  if (labelId === null || all.length < MAX_REVIEW_ITEMS) return all;
  const own = await bridge.getLabelReviewQueue(labelId);
  return [...new Map([...all, ...own].map((item) => [reviewItemKey(item), item])).values()];
}

/** Before the end, the walk returns to the questions that were passed over. */
function walk(state: LabelReviewState, action: ReviewAction): LabelReviewState {
  const next = reviewReducer(state, action);
  return currentReviewItem(next) ? next : reviewReducer(next, { type: 'group', group: next.group });
}

/** The queue is read once: what happens elsewhere meanwhile never moves a question away under the user's keys. */
export function useLabelReview(labelId: number | null, onExit: () => void) {
  const { save } = useLabelWrites();
  const [state, dispatch] = useReducer(walk, createReviewState([], labelId));
  const [status, setStatus] = useState<'loading' | 'loaded' | 'failed'>('loading');
  /** The question that was just accepted with "add another". */
  const [adding, setAdding] = useState<LabelReviewItem | null>(null);
  // An undo must reach the service after its own answer, and before the next one.
  const [{ inOrder, writes }] = useState(() => ({ inOrder: new SerialQueue(), writes: new Set<Write>() }));
  const current = currentReviewItem(state);

  useEffect(() => {
    if (status !== 'loading') return;
    loadQueue(labelId).then(
      (items) => {
        dispatch({ type: 'load', items });
        setStatus('loaded');
      },
      () => setStatus('failed'),
    );
  }, [labelId, status]);

  function answer(item: LabelReviewItem, decision: 'accepted' | 'dismissed'): void {
    const write: Write = { key: reviewItemKey(item) };
    const send = decision === 'accepted' ? applyLabelLinks : rejectLabelLinks;
    writes.add(write);
    dispatch({ type: 'decide', decision });
    void inOrder.run(async () => {
      const stored = await save(send([item.noteId], item.labelId));
      write.previous = stored?.previous;
      if (!writes.has(write)) return;
      if (!stored) writes.delete(write);
      const { key, previous: snapshots = [] } = write;
      dispatch(stored ? { type: 'recorded', key, snapshots } : { type: 'failed', key });
    });
  }

  function undo(): void {
    const write = state.history.at(-1)?.decision === 'skipped' ? undefined : [...writes].at(-1);
    dispatch({ type: 'undo' });
    if (!write) return;
    writes.delete(write);
    void inOrder.run(() => save(undoLabelLinks(write.previous).then(() => ({ success: true }))));
  }

  function run(command: ReviewCommand): void {
    if (command === 'exit') onExit();
    else if (command === 'undo') undo();
    else if (command === 'next' || command === 'prev')
      dispatch({ type: 'move', delta: command === 'next' ? 1 : -1 });
    else if (command === 'skip') dispatch({ type: 'decide', decision: 'skipped' });
    else if (current) answer(current, command === 'dismiss' ? 'dismissed' : 'accepted');
    if (command === 'acceptAndAdd') setAdding(current);
  }

  return {
    state,
    status,
    current,
    adding,
    run,
    endAdding: () => setAdding(null),
    retry: () => setStatus('loading'),
    chooseGroup: (group: number | null) => dispatch({ type: 'group', group }),
    revisitSkipped: () => dispatch({ type: 'revisit-skipped' }),
  };
}
