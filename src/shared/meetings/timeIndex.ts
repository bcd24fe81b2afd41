import { countLeading } from '../countLeading.ts';

interface Span {
  start: number;
  end: number;
}

/** The turns or lines of a meeting, quick to ask for each of tens of thousands of words what lies at its time. */
export class TimeIndex<Item extends Span> {
  readonly #items: readonly Item[];
  /** The latest end up to each item: people talk over each other, and the first to begin may be the last to end. */
  readonly #latestEnds: Float64Array;

  constructor(items: readonly Item[]) {
    this.#items = [...items].sort((first, second) => first.start - second.start);
    this.#latestEnds = new Float64Array(items.length);
    let latest = Number.NEGATIVE_INFINITY;
    for (const [index, { end }] of this.#items.entries()) {
      latest = Math.max(latest, end);
      this.#latestEnds[index] = latest;
    }
  }

  /** All that share this time, if only its edge, in the order in which they begin. */
  touching(from: number, to: number): Item[] {
    const next = countLeading(this.#items, ({ start }) => start <= to);
    return this.#items.slice(this.#firstEndingAt(from), next).filter(({ end }) => end >= from);
  }

  /** The first that touches this time, else the nearest. */
  nearest(from: number, to = from): Item | undefined {
    const index = this.#firstEndingAt(from);
    const next = this.#items[index];
    const lastEnd = this.#latestEnds[index - 1];
    const isNextNearer = lastEnd === undefined || (next && next.start - to < from - lastEnd);
    return isNextNearer ? next : this.#items[this.#firstEndingAt(lastEnd)];
  }

  /** The nearest, where it lies within `reach` of this time. */
  near(time: number, reach: number): Item | undefined {
    const item = this.nearest(time);
    return item && Math.max(item.start - time, time - item.end) <= reach ? item : undefined;
  }

  /** What fills most of this time, else the nearest to its middle. */
  fillingMost(from: number, to: number): Item | undefined {
    let [best, most]: [Item | undefined, number] = [undefined, 0];
    for (const item of this.touching(from, to)) {
      const shared = Math.min(to, item.end) - Math.max(from, item.start);
      if (shared > most) [best, most] = [item, shared];
    }
    return best ?? this.nearest((from + to) / 2);
  }

  #firstEndingAt(time: number): number {
    return countLeading(this.#latestEnds, (end) => end < time);
  }
}
