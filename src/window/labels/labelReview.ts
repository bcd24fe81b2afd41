// The walk through the suggestions that wait for the user's word.

import type { LabelLinkSnapshot, LabelReviewItem } from '../../shared/bridge/labelRecords.ts';
import { latinKey } from '../../shared/hotkeys/latinKey.ts';

/** Only `skipped` leaves the question open. */
export type ReviewDecision = 'accepted' | 'dismissed' | 'skipped';

/**
 * One for each decision, skips included. An item that is decided twice has two steps with the same
 * key.
 */
interface ReviewStep {
  key: string;
  decision: ReviewDecision;
  /** What an undo puts back; null until the service has answered. */
  snapshots: LabelLinkSnapshot[] | null;
}

export interface LabelReviewState {
  items: LabelReviewItem[];
  /** The one label whose suggestions are shown, or null for all. */
  group: number | null;
  /** Among the visible items; their number when nothing is left. */
  cursor: number;
  /**
   * By the key of the item. A skipped item has an entry as well, which keeps the walk from
   * stopping at it again.
   */
  decisions: Readonly<Partial<Record<string, ReviewDecision>>>;
  history: ReviewStep[];
}

export type ReviewAction =
  | { type: 'load'; items?: LabelReviewItem[]; group?: number | null }
  | { type: 'decide'; decision: ReviewDecision }
  | { type: 'recorded'; key: string; snapshots: LabelLinkSnapshot[] }
  /** The service has not stored the decision. */
  | { type: 'failed'; key: string }
  | { type: 'move'; delta: 1 | -1 }
  | { type: 'group'; group: number | null }
  | { type: 'undo' | 'revisit-skipped' };

export type ReviewCommand =
  'accept' | 'dismiss' | 'skip' | 'acceptAndAdd' | 'next' | 'prev' | 'exit' | 'undo';

/**
 * The label is part of the key because one note can have suggestions for several labels: note 2
 * with label 1 gives "2:1".
 */
export const reviewItemKey = ({ noteId, labelId }: Pick<LabelReviewItem, 'noteId' | 'labelId'>): string =>
  `${noteId}:${labelId}`;

export const createReviewState = (
  items: LabelReviewItem[] = [],
  group: number | null = null,
): LabelReviewState => ({
  items,
  group,
  cursor: 0,
  decisions: {},
  history: [],
});

const decisionOn = (state: LabelReviewState, item: LabelReviewItem) => state.decisions[reviewItemKey(item)];
const isFinal = (decision: ReviewDecision | undefined) => decision === 'accepted' || decision === 'dismissed';

export const visibleReviewItems = ({ items, group }: LabelReviewState): LabelReviewItem[] =>
  group === null ? items : items.filter(({ labelId }) => labelId === group);

/**
 * Null once the cursor stands behind the last item, or when nothing is visible.
 */
export const currentReviewItem = (state: LabelReviewState): LabelReviewItem | null =>
  visibleReviewItems(state)[state.cursor] ?? null;

/** It never wraps round to earlier items. */
export function nextUndecidedIndex(state: LabelReviewState, start: number): number {
  const items = visibleReviewItems(state);
  // A skip counts as a decision here, unlike in the progress, where only accepted and dismissed
  // items are done.
  const found = items.findIndex((item, index) => index >= start && !decisionOn(state, item));
  return found === -1 ? items.length : found;
}

export function reviewProgress(state: LabelReviewState) {
  const decisions = visibleReviewItems(state).map((item) => decisionOn(state, item));
  return {
    done: decisions.filter(isFinal).length,
    skipped: decisions.filter((decision) => decision === 'skipped').length,
    total: decisions.length,
  };
}

export function reviewGroups(state: LabelReviewState) {
  // A map keeps the order of insertion, so the groups come in the order in which their labels
  // first appear. All items are counted, whatever group is shown, and skipped ones are still open.
  const firsts = new Map<number, LabelReviewItem>();
  for (const item of state.items) if (!firsts.has(item.labelId)) firsts.set(item.labelId, item);
  return [...firsts.values()].map(({ labelId, labelName, labelColor }) => ({
    labelId,
    labelName,
    labelColor,
    open: state.items.filter((item) => item.labelId === labelId && !isFinal(decisionOn(state, item))).length,
  }));
}

/**
 * An item that was decided before may be decided again: the new answer replaces the old one, while
 * the history keeps both. The search for the next item starts behind the current one, so of three
 * items the last leads to cursor 3, even if an earlier one is undecided.
 */
function decide(state: LabelReviewState, decision: ReviewDecision): LabelReviewState {
  const item = currentReviewItem(state);
  if (!item) return state;
  const key = reviewItemKey(item);
  return {
    ...state,
    decisions: { ...state.decisions, [key]: decision },
    history: [...state.history, { key, decision, snapshots: null }],
    cursor: nextUndecidedIndex(state, state.cursor + 1),
  };
}

/** The item gets back the decision that it had before that step, since the database does too. */
function takeBack(state: LabelReviewState, index: number): LabelReviewState {
  const key = state.history[index]?.key;
  // An index of -1, from an empty history or a step that was not found, ends here and changes
  // nothing.
  if (key === undefined) return state;
  const history = state.history.toSpliced(index, 1);
  // This searches the history without the removed step. Accepted, then dismissed, then undone
  // gives accepted again. If instead the older of the two steps fails, the later dismissal stays.
  // Skips are passed over, so an item with nothing but skips left becomes undecided.
  const earlier = history.findLast((step) => step.key === key && isFinal(step.decision))?.decision;
  const { [key]: _taken, ...others } = state.decisions;
  // The cursor returns to the item, unless the group now shown does not hold it.
  const place = visibleReviewItems(state).findIndex((item) => reviewItemKey(item) === key);
  return {
    ...state,
    history,
    decisions: earlier ? { ...others, [key]: earlier } : others,
    cursor: place === -1 ? state.cursor : place,
  };
}

/**
 * Forgets the skips among the visible items only, so those in other groups stay skipped. The
 * history is left alone, and the cursor goes to the first item that was skipped.
 */
function revisitSkipped(state: LabelReviewState): LabelReviewState {
  const items = visibleReviewItems(state);
  const skipped = items.filter((item) => decisionOn(state, item) === 'skipped');
  if (!skipped[0]) return state;
  const keys = new Set(skipped.map(reviewItemKey));
  const decisions = Object.fromEntries(Object.entries(state.decisions).filter(([key]) => !keys.has(key)));
  return { ...state, decisions, cursor: items.indexOf(skipped[0]) };
}

/**
 * A skip never matches. An empty list of snapshots counts as an answer, so for an item decided
 * twice the next answer goes to the later step.
 */
const awaitsAnswer = (step: ReviewStep, key: string) =>
  step.key === key && !step.snapshots && isFinal(step.decision);

export function reviewReducer(state: LabelReviewState, action: ReviewAction): LabelReviewState {
  switch (action.type) {
    case 'load':
      // Decisions and history start empty, so nothing from before a load can be undone.
      return createReviewState(action.items, action.group ?? state.group);
    case 'decide':
      return decide(state, action.decision);
    case 'recorded': {
      // Answers come in the order of the decisions
      const index = state.history.findIndex((step) => awaitsAnswer(step, action.key));
      const step = state.history[index];
      return step
        ? { ...state, history: state.history.with(index, { ...step, snapshots: action.snapshots }) }
        : state;
    }
    case 'failed':
      return takeBack(
        state,
        state.history.findIndex((step) => awaitsAnswer(step, action.key)),
      );
    case 'move': {
      const last = visibleReviewItems(state).length - 1;
      // Moving stops at decided items too. From behind the end, cursor 3 of 3, a step back gives
      // 2, the last item.
      return last < 0
        ? state
        : { ...state, cursor: Math.max(0, Math.min(last, state.cursor + action.delta)) };
    }
    case 'undo':
      return takeBack(state, state.history.length - 1);
    case 'group': {
      // The group has to be set first, because the cursor counts the items visible in the new
      // group.
      const grouped = { ...state, group: action.group };
      return { ...grouped, cursor: nextUndecidedIndex(grouped, 0) };
    }
    case 'revisit-skipped':
      return revisitSkipped(state);
  }
}

const KEY_COMMANDS: Partial<Record<string, ReviewCommand>> = {
  y: 'accept',
  Enter: 'accept',
  n: 'dismiss',
  s: 'skip',
  a: 'acceptAndAdd',
  j: 'next',
  ArrowRight: 'next',
  ArrowDown: 'next',
  k: 'prev',
  ArrowLeft: 'prev',
  ArrowUp: 'prev',
  Escape: 'exit',
};

export function reviewKeyAction(
  event: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'> & { code?: string },
): ReviewCommand | null {
  const pressed = latinKey(event);
  // Single letters are lowered so that Caps Lock or Shift does not matter; names such as "Enter"
  // must keep their case to be found in the table.
  const key = pressed.length === 1 ? pressed.toLowerCase() : pressed;
  if (event.altKey) return null;
  // With Ctrl or Meta only undo is taken, so that a shortcut such as Ctrl+A does not decide
  // anything.
  if (event.ctrlKey || event.metaKey) return key === 'z' && !event.shiftKey ? 'undo' : null;
  return KEY_COMMANDS[key] ?? null;
}
