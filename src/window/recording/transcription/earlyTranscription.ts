import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { joinSpeech } from '../../../shared/speech/joinSpeech.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import { PCM_SAMPLE_RATE } from '../audio/pcmSampleRate.ts';
import { type EarlyTranscript, type MissedSound, MOST_MISSED_SAMPLES } from '../audio/pcmTap.ts';
import { buildWav } from '../audio/wavBuilder.ts';
import { endsInPause, HALF_PAUSE, levelOf } from '../rules/dictationPauses.ts';
import type { DictationFailure } from './speechEngine.ts';

type Frame = Int16Array<ArrayBuffer>;

/** Answers the words of a recording. Fails where it hears nothing. */
export type Hear = (bytes: Uint8Array<ArrayBuffer>) => Promise<string>;

/** In frames. Where sound was missed, the place of a pause is known only so well. */
const NEAR_CUT = 4;
/** How much longer or shorter than its copy with all that was missed a recording may be. */
const NEAR_END = PCM_SAMPLE_RATE / 2;
/** While it goes on, its last sound isn't there yet. */
const NEAR_NOW = PCM_SAMPLE_RATE;

/** The quietest place near this one. */
function pauseNear(samples: Frame, at: number, frame: number): number {
  const places = Array.from({ length: 2 * NEAR_CUT + 1 }, (_, step) => at + (step - NEAR_CUT) * frame);
  const levelAt = (place: number) => levelOf(samples.subarray(place - frame / 2, place + frame / 2));
  return places.reduce((best, place) => (levelAt(place) < levelAt(best) ? place : best), at);
}

/** Has a long dictation transcribed at its pauses while it is spoken, so that at its end only the rest is left. */
export class EarlyTranscription implements EarlyTranscript {
  readonly #hear: Hear;
  readonly #logger: Logger;
  readonly #missed: MissedSound | undefined;
  /** A piece that is heard twice would have to be read anew, if another one came between. */
  readonly #turns = new SerialQueue();
  readonly #pieces: Array<Promise<string>> = [];
  /** For each piece, the number of the frame behind it. */
  readonly #ends: number[] = [];
  /** Those that were heard in the recording itself. */
  readonly #mended = new Set<number>();
  readonly #mending = new SerialQueue();
  #text: Promise<string | null> | undefined;
  #frames: Frame[] = [];
  #levels: number[] = [];

  constructor(hear: Hear, logger: Logger, missed?: MissedSound) {
    this.#hear = hear;
    this.#logger = logger;
    this.#missed = missed;
  }

  /** Frames come as the microphone's worklet makes them. */
  take(frame: Frame): void {
    this.#frames.push(frame);
    this.#levels.push(levelOf(frame));
    if (!endsInPause(this.#levels)) return;
    const rest = this.#frames.splice(-HALF_PAUSE);
    this.#ends.push((this.#ends.at(-1) ?? 0) + this.#frames.length);
    this.#pieces.push(this.#transcribe(this.#frames));
    this.#frames = rest;
    this.#levels = rest.map(levelOf);
    // What lacks in the last one may only come late
    const ends = this.#ends.slice(0, -1);
    this.#mending.run(() => this.#mend(ends, NEAR_NOW)).catch(this.#tell);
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
    const texts = await this.#hearRest().catch(this.#tell);
    const text = texts && joinSpeech(texts);
    if (text === '') throw codedError(NOTHING_HEARD.message, NOTHING_HEARD);
    return text;
  }

  async #hearRest(): Promise<string[]> {
    this.#ends.push((this.#ends.at(-1) ?? 0) + this.#frames.length);
    const last = this.#pieces.length;
    await this.#mending.run(() => this.#mend(this.#ends, NEAR_END));
    if (!this.#mended.has(last)) this.#pieces[last] = this.#transcribe(this.#frames);
    return Promise.all(this.#pieces);
  }

  readonly #tell = (failure: unknown): null => {
    this.#logger.warn('A piece of a long dictation failed', { error: String(failure) }, 'audio');
    return null;
  };

  /** Hears those pieces in the recording itself of which a part was missed. */
  async #mend(ends: readonly number[], near: number): Promise<void> {
    const by = this.#missed?.by() ?? [];
    const frame = this.#frames[0]?.length ?? 0;
    const missed = [0, ...ends.map((end) => by[end - 1] ?? 0)];
    const lackIn = (piece: number) => (missed[piece + 1] ?? 0) - (missed[piece] ?? 0);
    const lacking = [...ends.keys()].filter((piece) => lackIn(piece) > MOST_MISSED_SAMPLES);
    const isOver = ends === this.#ends;
    if (!this.#missed || lacking.every((piece) => !isOver && this.#mended.has(piece))) return;
    const samples = await this.#missed.decode();
    const lasted = by.length * frame + (by.at(-1) ?? 0);
    // The computer may have slept: then nothing tells where the pieces lie, and they would have words twice
    if (Math.abs(samples.length - lasted) > near) throw new Error('The recording has missed a part, too');
    const cuts = ends.map((end, piece) => pauseNear(samples, end * frame + (missed[piece + 1] ?? 0), frame));
    for (const piece of lacking) {
      if (this.#mended.has(piece)) continue;
      const end = isOver && piece === ends.length - 1 ? samples.length : cuts[piece];
      this.#mended.add(piece);
      this.#pieces[piece] = this.#transcribe([samples.slice(cuts[piece - 1] ?? 0, end)]);
    }
  }

  #transcribe(frames: readonly Frame[]): Promise<string> {
    const wav = buildWav(frames, PCM_SAMPLE_RATE);
    const hearing = this.#turns.run(() => this.#hear(wav));
    const text = hearing.catch((failure: DictationFailure) => {
      if (failure.code === NOTHING_HEARD.code) return '';
      throw failure;
    });
    // Nobody waits for it before the end.
    text.catch(() => undefined);
    return text;
  }
}
