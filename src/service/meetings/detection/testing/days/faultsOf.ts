import type { DayRecorder } from './dayRecorder.ts';
import { type DayCall, isWithin } from './planDay.ts';

export type FaultKind =
  /** A call's words stand in the note of another. */
  | 'mixed'
  /** They stand in two notes. */
  | 'split'
  /** Its user wanted it recorded, and it wasn't. */
  | 'missed'
  /** Its recording ended before it did. */
  | 'cut'
  /** Its note has another planned meeting's title and people. */
  | 'misnamed'
  /** Its note has not its own. */
  | 'nameless'
  /** Its note has those of a meeting that its user left out for it. */
  | 'skipped'
  /** "Another call?", though he is still in the same one. */
  | 'asked'
  /** A recording went on for two minutes after its call. */
  | 'ran';

export interface Fault {
  kind: FaultKind;
  what: string;
}

/** Seconds. A boundary between two calls that is off by less cuts a sentence at most. */
const CLOSE_ENOUGH = 8;
const LONGEST_RUN = 130;

/** `heard`: when each call's words were said. */
export function faultsOf(
  calls: readonly DayCall[],
  heard: ReadonlyArray<{ second: number; n: number }>,
  recorder: Pick<DayRecorder, 'noteAt' | 'recordings'>,
  eventOf: (noteId: number) => string | null,
): Fault[] {
  const words = heard.map(({ second, n }) => ({ n, noteId: recorder.noteAt(second) }));
  const count = (n: number, noteId: number | null) =>
    words.filter((word) => word.n === n && word.noteId === noteId).length;
  const noteIds = [...new Set(words.map(({ noteId }) => noteId))].filter((noteId) => noteId !== null);

  const faultsOfCall = ({ n, isPlanned }: DayCall): Fault[] => {
    const all = words.filter((word) => word.n === n).length;
    const recorded = all - count(n, null);
    const [own] = noteIds.toSorted((one, other) => count(n, other) - count(n, one));
    const faults: Fault[] = [];
    if (recorded < all / 2) faults.push({ kind: 'missed', what: `${n}: ${recorded} of ${all} s` });
    if (own === undefined || recorded === 0) return faults;
    const most = count(n, own);
    const missing = words
      .filter((word) => word.n === n)
      .toReversed()
      .findIndex(({ noteId }) => noteId !== null);
    if (missing > CLOSE_ENOUGH) faults.push({ kind: 'cut', what: `${n}: the last ${missing} s are missing` });
    if (recorded - most > CLOSE_ENOUGH)
      faults.push({ kind: 'split', what: `${n}: ${most} of ${recorded} s in note ${own}` });
    if (calls.some((other) => other.n !== n && count(other.n, own) > most))
      return [...faults, { kind: 'mixed', what: `${n}: ${most} s in note ${own}` }];
    const event = eventOf(own);
    if (event === (isPlanned ? `planned ${n}` : null)) return faults;
    if (event === null) return [...faults, { kind: 'nameless', what: `${n}` }];
    return [
      ...faults,
      { kind: event.startsWith('skipped') ? 'skipped' : 'misnamed', what: `${n}: ${event}` },
    ];
  };

  const isAlone = (second: number) => !calls.some(({ opens, leaves }) => isWithin([opens, leaves], second));
  const runs = recorder.recordings.flatMap(({ from, to, noteId }): Fault[] => {
    const alone = Array.from({ length: to - from }, (_, index) => from + index).filter(isAlone).length;
    return alone > LONGEST_RUN ? [{ kind: 'ran', what: `note ${noteId}: ${alone} s` }] : [];
  });
  return [...calls.flatMap(faultsOfCall), ...runs];
}
