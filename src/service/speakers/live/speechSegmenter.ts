import { MAX_EMBEDDING_SECONDS, MIN_SEGMENT_SECONDS, SAMPLE_RATE } from '../embedding/speakerEmbeddings.ts';
import type { HearSpeech } from './voiceActivity.ts';

// Lengths and positions count samples at 16 kHz.
const VAD_WINDOW_SIZE = 512;
const SPEECH_THRESHOLD = 0.15;
const SILENCE_THRESHOLD = 0.08;
const SILENCE_WINDOWS_TO_END = 24;
const LIVE_IDENTIFICATION_MIN_SECONDS = 1.6;
const LIVE_IDENTIFICATION_INTERVAL_SECONDS = 1;
const MAX_EMBEDDED = MAX_EMBEDDING_SECONDS * SAMPLE_RATE;
const SPEECH_CHUNKS_MAX_SAMPLES = 4 * MAX_EMBEDDED;

/** One stretch of speech. */
export interface SpeechSegment {
  readonly start: number;
  end: number;
}

interface OpenSegment extends SpeechSegment {
  windows: Float32Array[];
  quietWindows: number;
  identifiedAt: number;
}

/** Gets the audio to tell the segment's voice by: about every second while it lasts, and once when it is over. */
type OnSpeech = (segment: SpeechSegment, samples: Float32Array, isOver: boolean) => Promise<void>;

function joined(pieces: readonly Float32Array[]): Float32Array {
  const samples = new Float32Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const piece of pieces) {
    samples.set(piece, at);
    at += piece.length;
  }
  return samples;
}

/** The loudest eight seconds, tried in steps of one; the first of equals. */
export function selectBestEmbeddingWindow(samples: Float32Array): Float32Array {
  let best = { clip: samples, energy: -1 };
  for (let start = 0; start + MAX_EMBEDDED <= samples.length; start += SAMPLE_RATE) {
    const clip = samples.subarray(start, start + MAX_EMBEDDED);
    let energy = 0;
    for (const sample of clip) energy += Math.abs(sample);
    if (energy > best.energy) best = { clip, energy };
  }
  return best.clip;
}

/** Cuts one stream into stretches of speech. Its calls must not overlap. */
export class SpeechSegmenter {
  readonly #hear: HearSpeech;
  readonly #onSpeech: OnSpeech;
  /** Not cut into a window yet. */
  #carry: Float32Array = new Float32Array();
  #cursor = 0;
  #open: OpenSegment | null = null;

  constructor(hear: HearSpeech, onSpeech: OnSpeech) {
    this.#hear = hear;
    this.#onSpeech = onSpeech;
  }

  /** A failure loses one window; the rest waits for the next call. */
  async add(samples: Float32Array): Promise<void> {
    this.#carry = joined([this.#carry, samples]);
    while (this.#carry.length >= VAD_WINDOW_SIZE) {
      const window = this.#carry.slice(0, VAD_WINDOW_SIZE);
      this.#carry = this.#carry.subarray(VAD_WINDOW_SIZE);
      this.#cursor += VAD_WINDOW_SIZE;
      await this.#step(window, await this.#hear(window));
    }
  }

  async finish(): Promise<void> {
    this.#open?.windows.push(this.#carry);
    await this.#close();
  }

  async #step(window: Float32Array, probability: number): Promise<void> {
    const [segment, end] = [this.#open, this.#cursor];
    if (!segment) {
      if (probability < SPEECH_THRESHOLD) return;
      this.#open = { start: end - VAD_WINDOW_SIZE, end, windows: [window], quietWindows: 0, identifiedAt: 0 };
      return;
    }
    if (segment.windows.push(window) * VAD_WINDOW_SIZE > SPEECH_CHUNKS_MAX_SAMPLES) segment.windows.shift();
    segment.end = end;
    segment.quietWindows = probability >= SILENCE_THRESHOLD ? 0 : segment.quietWindows + 1;
    if (segment.quietWindows >= SILENCE_WINDOWS_TO_END) return this.#close();
    const isDue =
      segment.windows.length * VAD_WINDOW_SIZE >= LIVE_IDENTIFICATION_MIN_SECONDS * SAMPLE_RATE &&
      end - segment.identifiedAt >= LIVE_IDENTIFICATION_INTERVAL_SECONDS * SAMPLE_RATE;
    if (segment.quietWindows > 0 || !isDue) return;
    // Set first: a worker that is down would otherwise be asked again thirty times a second.
    segment.identifiedAt = end;
    await this.#onSpeech(segment, joined(segment.windows.slice(-MAX_EMBEDDED / VAD_WINDOW_SIZE)), false);
  }

  async #close(): Promise<void> {
    const segment = this.#open;
    this.#open = null;
    const samples = joined(segment?.windows ?? []);
    if (!segment || samples.length < MIN_SEGMENT_SECONDS * SAMPLE_RATE) return;
    await this.#onSpeech(segment, selectBestEmbeddingWindow(samples), true);
  }
}
