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
export type Hear = (bytes: Uint8Array<ArrayBuffer>, seconds: number | null) => Promise<string>;

/** In frames. Where sound was missed, the place of a pause is known only so well. */
const NEAR_CUT = 4;
/** How much longer or shorter than its copy with all that was missed a recording may be. */
const NEAR_END = PCM_SAMPLE_RATE / 2;

/** The quietest place near this one. */
function pauseNear(samples: Frame, at: number, frame: number): number {
  const places = Array.from({ length: 2 * NEAR_CUT + 1 }, (_, step) => at + (step - NEAR_CUT) * frame);
  const levelAt = (place: number) => levelOf(samples.subarray(place - frame / 2, place + frame / 2));
  return places.reduce((best, place) => (levelAt(place) < levelAt(best) ? place : best), at);
}

/** Those pieces of the recording of which a part was missed, by their number. Each ends before a frame. */
async function missedPieces(
  ends: readonly number[],
  frame: number,
  { by, decode }: MissedSound,
): Promise<ReadonlyMap<number, Frame>> {
  const missed = [0, ...ends.map((end) => by[end - 1] ?? 0)];
  const lackIn = (piece: number) => (missed[piece + 1] ?? 0) - (missed[piece] ?? 0);
  const pieces = [...ends.keys()].filter((piece) => lackIn(piece) > MOST_MISSED_SAMPLES);
  if (pieces.length === 0) return new Map();
  const samples = await decode();
  const lasted = by.length * frame + (by.at(-1) ?? 0);
  // The computer may have slept: then nothing tells where the pieces lie, and they would have words twice
  if (Math.abs(samples.length - lasted) > NEAR_END) throw new Error('The recording has missed a part, too');
  const cuts = ends.map((end, piece) => pauseNear(samples, end * frame + (missed[piece + 1] ?? 0), frame));
  const endOf = (piece: number) => (piece === ends.length - 1 ? samples.length : cuts[piece]);
  return new Map(pieces.map((piece) => [piece, samples.slice(cuts[piece - 1] ?? 0, endOf(piece))]));
}

/** Has a long dictation transcribed at its pauses while it is spoken, so that at its end only the rest is left. */
export class EarlyTranscription implements EarlyTranscript {
  readonly #hear: Hear;
  readonly #logger: Logger;
  /** A piece that is heard twice would have to be read anew, if another one came between. */
  readonly #turns = new SerialQueue();
  readonly #pieces: Array<Promise<string>> = [];
  /** For each piece, the number of the frame behind it. */
  readonly #ends: number[] = [];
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
    this.#ends.push((this.#ends.at(-1) ?? 0) + this.#frames.length);
    this.#pieces.push(this.#transcribe(this.#frames));
    this.#frames = rest;
    this.#levels = rest.map(levelOf);
  }

  /**
   * The text of the whole dictation. Null for a short one, and where a piece has failed: then the whole has to be heard.
   */
  finish(missed?: MissedSound): Promise<string | null> {
    this.#text ??= this.#finish(missed);
    return this.#text;
  }

  async #finish(missed?: MissedSound): Promise<string | null> {
    if (this.#pieces.length === 0) return null;
    const texts = await this.#hearRest(missed).catch((failure) => {
      this.#logger.warn('A piece of a long dictation failed', { error: String(failure) }, 'audio');
      return null;
    });
    const text = texts && joinSpeech(texts);
    if (text === '') throw codedError(NOTHING_HEARD.message, NOTHING_HEARD);
    return text;
  }

  /** What was missed of a piece is in the recording itself. */
  async #hearRest(missed?: MissedSound): Promise<string[]> {
    const ends = [...this.#ends, missed?.by.length ?? 0];
    const frame = this.#frames[0]?.length ?? 0;
    const again = missed?.by.length ? await missedPieces(ends, frame, missed) : new Map<number, Frame>();
    if (!again.has(this.#pieces.length)) this.#pieces.push(this.#transcribe(this.#frames));
    for (const [piece, samples] of again) this.#pieces[piece] = this.#transcribe([samples]);
    return Promise.all(this.#pieces);
  }

  #transcribe(frames: readonly Frame[]): Promise<string> {
    const samples = frames.reduce((sum, frame) => sum + frame.length, 0);
    const wav = buildWav(frames, PCM_SAMPLE_RATE);
    const hearing = this.#turns.run(() => this.#hear(wav, samples / PCM_SAMPLE_RATE));
    const text = hearing.catch((failure: DictationFailure) => {
      // An echo of the dictionary has another code: it may have drowned what was said.
      if (failure.code === NOTHING_HEARD.code) return '';
      throw failure;
    });
    // Nobody waits for it before the end.
    text.catch(() => undefined);
    return text;
  }
}
