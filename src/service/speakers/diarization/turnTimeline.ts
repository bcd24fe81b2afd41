import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { countLeading } from '../../../shared/countLeading.ts';

/** Who speaks when, quick to ask for each of the tens of thousands of words of a long meeting. */
export class TurnTimeline {
  readonly #turns: readonly DiarizationSegment[];
  /** The latest end up to each turn: people talk over each other, and the first to begin may be the last to end. */
  readonly #latestEnds: Float64Array;

  constructor(turns: readonly DiarizationSegment[]) {
    this.#turns = [...turns].sort((first, second) => first.start - second.start);
    this.#latestEnds = new Float64Array(turns.length);
    let latest = Number.NEGATIVE_INFINITY;
    for (const [index, { end }] of this.#turns.entries()) {
      latest = Math.max(latest, end);
      this.#latestEnds[index] = latest;
    }
  }

  /** The first turn that touches this time, else the nearest. */
  nearest(from: number, to = from): DiarizationSegment | undefined {
    const index = this.#firstEndingAt(from);
    const next = this.#turns[index];
    const lastEnd = this.#latestEnds[index - 1];
    const isNextNearer = lastEnd === undefined || (next && next.start - to < from - lastEnd);
    return isNextNearer ? next : this.#turns[this.#firstEndingAt(lastEnd)];
  }

  /** The turn that fills most of this time, else the one nearest to its middle. */
  fillingMost(from: number, to: number): DiarizationSegment | undefined {
    let [best, most]: [DiarizationSegment | undefined, number] = [undefined, 0];
    for (let index = this.#firstEndingAt(from); index < this.#turns.length; index++) {
      const turn = this.#turns[index];
      if (!turn || turn.start >= to) break;
      const shared = Math.min(to, turn.end) - Math.max(from, turn.start);
      if (shared > most) [best, most] = [turn, shared];
    }
    return best ?? this.nearest((from + to) / 2);
  }

  /** Who speaks at this time, or within `reach` seconds of it. */
  speakerAt(time: number, reach: number): string | null {
    const turn = this.nearest(time);
    return turn && Math.max(turn.start - time, time - turn.end) <= reach ? turn.speaker : null;
  }

  /** Of the first turn that ends then or later. */
  #firstEndingAt(time: number): number {
    return countLeading(this.#latestEnds, (end) => end < time);
  }
}
