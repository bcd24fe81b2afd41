/** How alike the items of two indices are. */
export type Similarity = (a: number, b: number) => number;

/** One number for each unordered pair of indices. */
export class PairTable {
  readonly #values: Float32Array | Float64Array | Uint8Array;

  constructor(size: number, Values: new (length: number) => Float32Array | Float64Array | Uint8Array) {
    this.#values = new Values((size * (size + 1)) / 2);
  }

  readonly get: Similarity = (a, b) => this.#values[placeOf(a, b)] ?? 0;

  set(a: number, b: number, value: number): void {
    this.#values[placeOf(a, b)] = value;
  }
}

const placeOf = (a: number, b: number): number => (a > b ? (a * (a + 1)) / 2 + b : (b * (b + 1)) / 2 + a);
