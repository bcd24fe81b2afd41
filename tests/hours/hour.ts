import { numbersOf } from '../data/numbersOf.ts';

/** Chance, clock and story of one hour. The seed decides everything. */
export class Hour {
  /** What happened, for whoever looks into a fault. */
  readonly story: string[] = [];
  /** Dictations whose text has failed and did not arrive since, the last one at the end. */
  missing: number[] = [];
  /** Its text can't have failed yet, though a piece of it may be heard anew. */
  spoken: number | null = null;
  readonly #random: () => number;
  readonly #startedAt = Date.now();

  constructor(seed: number) {
    this.#random = numbersOf(seed);
  }

  get now(): number {
    return Date.now() - this.#startedAt;
  }

  tell(what: string): void {
    this.story.push(`${(this.now / 1000).toFixed(2)} ${what}`);
  }

  fails(dictation: number): void {
    if (dictation === this.spoken) return;
    this.arrives(dictation);
    this.missing.push(dictation);
    this.tell(`d${dictation} fails`);
  }

  arrives(dictation: number): void {
    this.missing = this.missing.filter((one) => one !== dictation);
  }

  /** With the likelihood of `share`. */
  is(share: number): boolean {
    return this.#random() < share;
  }

  between(low: number, high: number): number {
    return Math.floor(low + this.#random() * (high - low + 1));
  }

  pick<Item>(first: Item, ...others: Item[]): Item {
    return others[this.between(-1, others.length - 1)] ?? first;
  }
}
