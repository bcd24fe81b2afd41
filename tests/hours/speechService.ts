/*
 * Plays the speech server and the clean-up model, with delays and failures that follow a mood. The
 * words are read out of the sound or the prompt itself, so an answer can be traced to its
 * dictation. Both kinds of request wait in `#work`, which draws its delays from the seeded hour. A
 * mood is read when a request begins its work, so changing it leaves requests that already wait as
 * they are.
 */
import { delay } from '../../src/shared/async/delay.ts';
import type { fakeService } from '../../src/window/bridge/testing/fakeService.ts';
import type { Hour } from './hour.ts';
import { dictationOf, wordsIn, wordsInSound } from './spokenWords.ts';

type Answers = NonNullable<Parameters<typeof fakeService>[0]>;
type Mood = 'quick' | 'slow' | 'failing' | 'silent' | 'mixed';

/** Whatever turns sound into words, and words into clean ones. Each may be in another mood every few minutes. */
export class SpeechService {
  speech: Mood = 'quick';
  cleanUp: Mood = 'quick';
  readonly #hour: Hour;
  /**
   * From a stream's id to what ends its wait. It holds one entry at most, as a second stream is
   * refused as busy.
   */
  readonly #cleaning = new Map<string, () => void>();

  constructor(hour: Hour) {
    this.#hour = hour;
  }

  readonly answers = {
    whisperServerStart: () => ({ success: true, port: 1 }),
    transcribeLocalWhisper: async (sound) => {
      const text = wordsInSound(sound).join(' ');
      this.#hour.tell(`speech server hears "${text}"`);
      const isHeard = await this.#work(this.speech, 12_000);
      if (isHeard)
        return text
          ? { success: true, text }
          : { success: false, code: 'NO_SPEECH_DETECTED', message: 'No audio detected' };
      if (text) this.#hour.fails(dictationOf(text));
      throw new Error('whisper-server request failed');
    },
    checkLocalReasoningAvailable: () => true,
    processLocalReasoningStream: async (id, asked) => {
      if (this.#cleaning.size > 0) return { success: false, code: 'LOCAL_MODEL_BUSY', error: 'busy' };
      const aborted = new Promise<'aborted'>((resolve) => this.#cleaning.set(id, () => resolve('aborted')));
      // An abort only stops the waiting: the delay in `#work` runs on unheeded. Deleting the id
      // frees the model for the next stream whichever side wins.
      const end = await Promise.race([this.#work(this.cleanUp, 15_000), aborted]);
      this.#cleaning.delete(id);
      if (end === 'aborted') return { success: false, aborted: true };
      return end
        ? { success: true, text: `${wordsIn(asked).join(' ')}.` }
        : { success: false, error: 'The model died' };
    },
    abortLocalReasoningStream: (id) => this.#cleaning.get(id)?.(),
  } satisfies Answers;

  /** Answers whether it went well. */
  async #work(mood: Mood, slowestMs: number): Promise<boolean> {
    // `mixed` is drawn anew for each request, so two in a row can fare differently. It doesn't
    // draw `silent`.
    const now = mood === 'mixed' ? this.#hour.pick('quick', 'quick', 'slow', 'failing') : mood;
    if (now === 'quick') await delay(this.#hour.between(150, 900));
    if (now === 'slow') await delay(this.#hour.between(1500, slowestMs));
    if (now === 'failing') await delay(this.#hour.between(50, 4000));
    // Silence ends after two minutes and then counts as a failure.
    if (now === 'silent') await delay(120_000);
    return now === 'quick' || now === 'slow';
  }
}
