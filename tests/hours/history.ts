import type { fakeService } from '../../src/window/bridge/testing/fakeService.ts';
import { wordsIn, wordsInSound } from './spokenWords.ts';

/** The user's history, and the safe copies of what is being recorded. */
export class History {
  readonly #words = new Map<number, string[]>();
  readonly #safeCopies = new Set<string>();
  #last = 0;

  readonly answers = {
    keepRecording: (startedAt) => void this.#safeCopies.add(startedAt),
    releaseRecording: (startedAt) => void this.#safeCopies.delete(startedAt),
    saveTranscription: (text) => {
      this.#words.set(++this.#last, wordsIn(text));
      return { success: true, id: this.#last };
    },
    saveTranscriptionAudio: (id, sound) => {
      this.#words.get(id)?.push(...wordsInSound(sound));
      return { success: true };
    },
    deleteTranscription: (id) => ({ success: this.#words.delete(id) }),
    recordAnalyticsEvent: () => ({ success: true }),
    mergeAudioSegments: (segments) => ({
      success: true,
      buffer: Buffer.concat(segments.map(({ buffer }) => buffer)),
      mimeType: 'audio/webm',
    }),
  } satisfies Parameters<typeof fakeService>[0];

  /** Copies that nobody will ever need. */
  get leftCopies(): number {
    return this.#safeCopies.size;
  }

  holds(words: readonly string[]): boolean {
    return [...this.#words.values()].some((row) => words.every((word) => row.includes(word)));
  }
}
