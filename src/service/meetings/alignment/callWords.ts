import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';

const keyOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}']+/gu, '');

/** The words of the call, quick to ask for each of tens of thousands of the microphone's words. */
export class CallWords {
  readonly #byKey = new Map<string, TimedWord[]>();
  readonly #starts: Float64Array;

  constructor(words: readonly TimedWord[]) {
    for (const word of words) {
      const key = keyOf(word.word);
      if (key) this.#byKey.get(key)?.push(word) ?? this.#byKey.set(key, [word]);
    }
    this.#starts = Float64Array.from(words, ({ start }) => start).sort();
  }

  /** Whatever their case and punctuation. */
  sameAs(text: string): readonly TimedWord[] {
    return this.#byKey.get(keyOf(text)) ?? [];
  }

  startsNear(time: number, reach: number): boolean {
    let [low, high] = [0, this.#starts.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((this.#starts[middle] ?? 0) < time - reach) low = middle + 1;
      else high = middle;
    }
    return (this.#starts[low] ?? Number.POSITIVE_INFINITY) <= time + reach;
  }
}
