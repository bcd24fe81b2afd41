import { countLeading } from '../../../shared/countLeading.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';

const keyOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}']+/gu, '');

/** Those that start at most `reach` seconds from this time. */
function startingNear(words: readonly TimedWord[], time: number, reach: number): readonly TimedWord[] {
  const first = countLeading(words, ({ start }) => start - time < -reach);
  const end = countLeading(words, ({ start }) => start - time <= reach);
  return words.slice(first, end);
}

/** The microphone may have them so much later, and a recogniser puts the end of a sentence behind the pause after it. */
const ECHO_REACH_SECONDS = 2;

/** The words of the call, quick to ask for each of tens of thousands of the microphone's words. */
export class CallWords {
  readonly #words: readonly TimedWord[];
  readonly #byKey = new Map<string, TimedWord[]>();
  readonly #next: ReadonlyMap<TimedWord, TimedWord | undefined>;

  constructor(words: readonly TimedWord[]) {
    this.#words = [...words].sort((first, second) => first.start - second.start);
    this.#next = new Map(this.#words.map((word, index) => [word, this.#words[index + 1]]));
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

  /** Whether the call has these two words one after the other. */
  hasBoth(first: TimedWord, second: TimedWord): boolean {
    const copies = this.sameNear(second.word, second.start, ECHO_REACH_SECONDS);
    return this.sameNear(first.word, first.start, ECHO_REACH_SECONDS).some((copy) =>
      copies.some((next) => next === this.#next.get(copy)),
    );
  }

  anyNear(time: number, reach: number): boolean {
    return startingNear(this.#words, time, reach).length > 0;
  }
}
