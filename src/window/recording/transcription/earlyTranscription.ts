import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { joinSpeech } from '../../../shared/speech/joinSpeech.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import type { EarlyTranscript } from '../audio/pcmTap.ts';
import { PCM_SAMPLE_RATE } from '../audio/pcmWorklet.ts';
import { buildWav } from '../audio/wavBuilder.ts';
import { endsInPause, HALF_PAUSE, levelOf } from '../rules/dictationPauses.ts';
import type { DictationFailure } from './speechEngine.ts';

type Frame = Int16Array<ArrayBuffer>;

/** Answers the words of a recording. Fails where it hears nothing. */
export type Hear = (bytes: Uint8Array<ArrayBuffer>, seconds: number | null) => Promise<string>;

/** Has a long dictation transcribed at its pauses while it is spoken, so that at its end only the rest is left. */
export class EarlyTranscription implements EarlyTranscript {
  readonly #hear: Hear;
  readonly #logger: Logger;
  /** A piece that is heard twice would have to be read anew, if another one came between. */
  readonly #turns = new SerialQueue();
  readonly #pieces: Array<Promise<string>> = [];
  #text: Promise<string | null> | undefined;
  #frames: Frame[] = [];
  #levels: number[] = [];

  constructor(hear: Hear, logger: Logger) {
    this.#hear = hear;
    this.#logger = logger;
  }

  /** Frames come as the microphone's worklet makes them. */
  take(frame: Frame): void {
    this.#frames.push(frame);
    this.#levels.push(levelOf(frame));
    if (!endsInPause(this.#levels)) return;
    const rest = this.#frames.splice(-HALF_PAUSE);
    this.#transcribe();
    this.#frames = rest;
    this.#levels = rest.map(levelOf);
  }

  /**
   * The text of the whole dictation. Null for a short one, and where a piece has failed: then the whole has to be heard.
   */
  finish(): Promise<string | null> {
    this.#text ??= this.#finish();
    return this.#text;
  }

  async #finish(): Promise<string | null> {
    if (this.#pieces.length === 0) return null;
    this.#transcribe();
    const texts = await Promise.all(this.#pieces).catch((failure) => {
      this.#logger.warn('A piece of a long dictation failed', { error: String(failure) }, 'audio');
      return null;
    });
    const text = texts && joinSpeech(texts);
    if (text === '') throw codedError(NOTHING_HEARD.message, NOTHING_HEARD);
    return text;
  }

  #transcribe(): void {
    const samples = this.#frames.reduce((sum, frame) => sum + frame.length, 0);
    const wav = buildWav(this.#frames, PCM_SAMPLE_RATE);
    const hearing = this.#turns.run(() => this.#hear(wav, samples / PCM_SAMPLE_RATE));
    const piece = hearing.catch((failure: DictationFailure) => {
      // An echo of the dictionary has another code: it may have drowned what was said.
      if (failure.code === NOTHING_HEARD.code) return '';
      throw failure;
    });
    // Nobody waits for it before the end.
    piece.catch(() => undefined);
    this.#pieces.push(piece);
  }
}
