import type { AudioPlatform } from './audioPlatform.ts';
import { PcmCapture } from './pcmCapture.ts';
import { PCM_SAMPLE_RATE } from './pcmSampleRate.ts';
import { buildWav } from './wavBuilder.ts';

/** Bounds the WAV, which crosses to the service as one message. */
export const MAX_WAV_SECONDS = 240;
/** So little may be missing of a copy: no word is as short. */
export const MOST_MISSED_SAMPLES = PCM_SAMPLE_RATE / 10;

/** What a busy machine keeps from the copy of a recording, as far as that goes. */
export interface MissedSound {
  /** For each frame, how many samples were missing by its end. Empty where none are. */
  by(): readonly number[];
  /** The samples of the recording itself. */
  decode(): Promise<Int16Array<ArrayBuffer>>;
}

/** Transcribes a recording while it lasts. */
export interface EarlyTranscript {
  /** Gets every frame as it comes. */
  take(samples: Int16Array<ArrayBuffer>): void;
  /** The text of all of it. Null where the recording has to be heard as a whole. */
  finish(): Promise<string | null>;
}

interface PcmTapNeeds {
  platform: Pick<AudioPlatform, 'createListeningContext' | 'createWorkletNode'>;
  workletUrl: string;
  maxSamples?: number;
}

/** Frames may come late. What is still missing behind them was lost. */
function lostBy(behind: readonly number[], missed: number): number[] {
  const lost: number[] = [];
  let least = missed;
  for (const samples of behind.toReversed()) {
    least = Math.min(least, samples);
    lost.push(Math.max(0, Math.round(least)));
  }
  return lost.reverse();
}

/**
 * A 16 kHz copy of the microphone beside the recorder, which a local engine reads without decoding
 * anything. It answers nothing when it may have missed a part: the compressed recording has it all.
 */
export class PcmTap {
  readonly #capture: PcmCapture;
  readonly #maxSamples: number;
  #early: EarlyTranscript | null = null;
  #missedBy: readonly number[] | null = null;
  /** For each frame, how far the clock was ahead of the samples when it came. */
  #behind: number[] = [];
  #frames: Int16Array<ArrayBuffer>[] = [];
  #samples = 0;
  #attachedAt: number | null = null;
  #hasChanged = false;

  constructor({ platform, workletUrl, maxSamples = MAX_WAV_SECONDS * PCM_SAMPLE_RATE }: PcmTapNeeds) {
    this.#maxSamples = maxSamples;
    this.#capture = new PcmCapture({ platform, workletUrl, onFrame: (frame) => this.#keep(frame) });
  }

  /** Has it transcribed while it goes on, from its first sound. */
  transcribe(early: EarlyTranscript | null): void {
    this.#early = early;
    for (const frame of this.#frames) early?.take(frame);
  }

  /** Has heard the recording, however long it was, but for `missedBy`. Null where nobody can tell what it has missed. */
  get early(): EarlyTranscript | null {
    return this.#missedBy && this.#early;
  }

  /** See `MissedSound`. What has only come late is told from that by the frames behind it. */
  get missedBy(): readonly number[] {
    const missed = this.#behind.at(-1) ?? 0;
    return this.#missedBy ?? (this.#hasChanged ? [] : lostBy(this.#behind, missed));
  }

  /** A second microphone continues the copy of the first; the gap between them counts as missed. */
  attach(stream: MediaStream): void {
    this.#capture.attach(stream);
    this.#hasChanged = this.#attachedAt !== null;
    this.#attachedAt ??= performance.now();
  }

  async stop(): Promise<Uint8Array<ArrayBuffer> | null> {
    const lasted = this.#attachedAt === null ? Infinity : this.#elapsedSamples();
    const flushed = await this.#capture.flush();
    const frames = this.#frames;
    const missed = lasted - this.#samples;
    const isHeard = flushed && this.#samples > 0 && missed < Infinity;
    const isWhole = isHeard && missed <= MOST_MISSED_SAMPLES;
    // The recording itself has no gap between two microphones
    if (isWhole) this.#missedBy = [];
    else if (isHeard && !this.#hasChanged) this.#missedBy = lostBy(this.#behind, missed);
    const fits = this.#samples <= this.#maxSamples;
    this.close();
    return isWhole && fits ? buildWav(frames, PCM_SAMPLE_RATE) : null;
  }

  close(): void {
    this.#frames = [];
    this.#capture.close();
  }

  #keep(frame: ArrayBuffer): void {
    const samples = new Int16Array(frame);
    this.#samples += samples.length;
    this.#behind.push(this.#elapsedSamples() - this.#samples);
    this.#early?.take(samples);
    if (this.#samples <= this.#maxSamples) this.#frames.push(samples);
    else this.#frames = [];
  }

  #elapsedSamples(): number {
    return ((performance.now() - (this.#attachedAt ?? Infinity)) / 1000) * PCM_SAMPLE_RATE;
  }
}
