import { type Chance, chance } from '../data/chance.ts';

/** Chance, clock and story of one hour. The seed decides everything. */
export class Hour {
  /** What happened, for whoever looks into a fault. */
  readonly story: string[] = [];
  /** Dictations whose text has failed and did not arrive since, the last one at the end. */
  missing: number[] = [];
  /** Its text can't have failed yet, though a piece of it may be heard anew. */
  spoken: number | null = null;
  readonly is: Chance['is'];
  readonly between: Chance['between'];
  readonly pick: Chance['pick'];
  readonly #startedAt = Date.now();

  constructor(seed: number) {
    ({ is: this.is, between: this.between, pick: this.pick } = chance(seed));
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
}
