// Starts are compared as whole seconds: that is all that a model or a reader has seen of them.
import type { MeetingAction, MeetingChapter } from '../../bridge/noteRecords.ts';
import { countLeading } from '../../countLeading.ts';
import type { TranscriptTurn } from '../transcript/transcriptTurns.ts';
import { shiftStart } from './transcriptMeta.ts';

/** In the order of their starts. */
type Turns = readonly Pick<TranscriptTurn, 'id' | 'start' | 'end'>[];
type ByTurn<Value> = ReadonlyMap<string, Value>;

export type TranscriptRow =
  /** It stands above the turn that opens it. */
  | { kind: 'chapter'; key: string; chapter: MeetingChapter; turn: TranscriptTurn }
  | {
      kind: 'turn';
      key: string;
      index: number;
      turn: TranscriptTurn;
      actions: readonly MeetingAction[];
      pinned: boolean;
    };

export interface HighlightMatch {
  index: number;
  length: number;
  /** Its number among the matches of the whole transcript. */
  global: number;
}

export interface HighlightRun {
  text: string;
  /** -1 for plain text. */
  match: number;
}

const ACTIVE_BEFORE_SECONDS = 0.25;
const LAST_ACTIVE_AFTER_SECONDS = 1;
const NO_ACTIONS: readonly MeetingAction[] = [];
const NOTHING: ByTurn<never> = new Map<string, never>();

/** The last turn that has begun by then, or else the first. -1 without turns. */
export function turnIndexAt(turns: Turns, time: number): number {
  const begun = countLeading(turns, ({ start }) => Math.floor(start) <= Math.floor(time));
  return Math.max(begun, Math.min(1, turns.length)) - 1;
}

/** The turn under the playhead, or -1. A pause belongs to the turn before it. */
export function activeTurnIndex(turns: Turns, time: number): number {
  let index = turnIndexAt(turns, time);
  // The next turn may begin later within the same second
  while (index >= 0 && time < (turns[index]?.start ?? 0) - ACTIVE_BEFORE_SECONDS) index--;
  const [turn, next] = [turns[index], turns[index + 1]];
  return turn && (next || time < turn.end + LAST_ACTIVE_AFTER_SECONDS) ? index : -1;
}

/**
 * Of several turns that begin within one second, the one that begins at the very time. Stored times come back a
 * little off once they have been shifted.
 */
function turnAt(turns: Turns, time: number): Turns[number] | undefined {
  const isAtTheTime = ({ start }: Turns[number]) => Math.abs(start - time) < 0.001;
  return turns.find(isAtTheTime) ?? turns[turnIndexAt(turns, time)];
}

function place<Timed extends { start: number }>(
  items: readonly Timed[],
  shift: number,
  turnOf: (start: number) => Turns[number] | undefined,
): Map<string, Timed[]> {
  const placed = new Map<string, Timed[]>();
  for (const item of items.map((stored) => shiftStart(stored, shift))) {
    const turn = turnOf(item.start);
    if (turn) placed.set(turn.id, [...(placed.get(turn.id) ?? []), item]);
  }
  return placed;
}

export const chaptersByTurn = (chapters: readonly MeetingChapter[], turns: Turns, shift = 0) =>
  place(chapters, shift, (time) => turns.find(({ start }) => Math.floor(start) >= Math.floor(time)));

export const actionsByTurn = (actions: readonly MeetingAction[], turns: Turns, shift = 0) =>
  place(actions, shift, (time) => turnAt(turns, time));

export const openActionCount = (
  actions: readonly Pick<MeetingAction, 'id'>[],
  done: ReadonlySet<string>,
): number => actions.filter(({ id }) => !done.has(id)).length;

/**
 * A pin stands where its turn began. A transcript that is made anew may have that begin a moment earlier or later, and the pin
 * in the pause beside it.
 */
function pinnedTurn(turns: Turns, time: number): Turns[number] | undefined {
  const turn = turnAt(turns, time);
  const next = turns.find(({ start }) => start > time);
  const isInPause = turn && next && turn.end < time;
  return isInPause && next.start - time < time - turn.start ? next : turn;
}

/** For each turn the first pin on it, as it is stored. */
export function pinsByTurn(pins: readonly number[], turns: Turns, shift = 0): Map<string, number> {
  const placed = new Map<string, number>();
  for (const pin of pins) {
    const turn = pinnedTurn(turns, pin + shift);
    if (turn && !placed.has(turn.id)) placed.set(turn.id, pin);
  }
  return placed;
}

export function togglePin(pins: readonly number[], turn: Turns[number], turns: Turns, shift = 0): number[] {
  const own = pinsByTurn(pins, turns, shift).get(turn.id);
  if (own !== undefined) return pins.filter((pin) => pin !== own);
  return [...pins, turn.start - shift].sort((one, other) => one - other);
}

export const buildTranscriptRows = (
  turns: readonly TranscriptTurn[],
  chapters: ByTurn<MeetingChapter[]> = NOTHING,
  actions: ByTurn<MeetingAction[]> = NOTHING,
  pins: ByTurn<number> = NOTHING,
): TranscriptRow[] =>
  turns.flatMap((turn, index): TranscriptRow[] => [
    ...(chapters.get(turn.id) ?? []).map(
      (chapter) => ({ kind: 'chapter', key: `chapter:${turn.id}:${chapter.start}`, chapter, turn }) as const,
    ),
    {
      kind: 'turn',
      key: `turn:${turn.id}`,
      index,
      turn,
      actions: actions.get(turn.id) ?? NO_ACTIONS,
      pinned: pins.has(turn.id),
    },
  ]);

export function splitHighlights(text: string, matches: readonly HighlightMatch[] = []): HighlightRun[] {
  const runs: HighlightRun[] = [];
  let cursor = 0;
  for (const { index, length, global } of [...matches].sort((one, other) => one.index - other.index)) {
    if (index < cursor) continue;
    if (index > cursor) runs.push({ text: text.slice(cursor, index), match: -1 });
    cursor = index + length;
    runs.push({ text: text.slice(index, cursor), match: global });
  }
  if (cursor < text.length || runs.length === 0) runs.push({ text: text.slice(cursor), match: -1 });
  return runs;
}
