import { countLeading } from '../../../shared/countLeading.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';

const keyOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}']+/gu, '');

/** Those that start at most `reach` seconds from this time. */
function startingNear(words: readonly TimedWord[], time: number, reach: number): readonly TimedWord[] {
  const first = countLeading(words, ({ start }) => start - time < -reach);
  const end = countLeading(words, ({ start }) => start - time <= reach);
  return words.slice(first, end);
}

/** The words of the call, quick to ask for each of tens of thousands of the microphone's words. */
export class CallWords {
  readonly #words: readonly TimedWord[];
  readonly #byKey = new Map<string, TimedWord[]>();

  constructor(words: readonly TimedWord[]) {
    this.#words = [...words].sort((first, second) => first.start - second.start);
    for (const word of this.#words) {
      const key = keyOf(word.word);
      if (key) this.#byKey.get(key)?.push(word) ?? this.#byKey.set(key, [word]);
    }
  }

  /** Whatever their case and punctuation. */
  sameAs(text: string): readonly TimedWord[] {
    return this.#byKey.get(keyOf(text)) ?? [];
  }

  sameNear(text: string, time: number, reach: number): readonly TimedWord[] {
    return startingNear(this.sameAs(text), time, reach);
  }

  anyNear(time: number, reach: number): boolean {
    return startingNear(this.#words, time, reach).length > 0;
  }
}
