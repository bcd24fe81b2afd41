import type { AudioPlatform } from './audioPlatform.ts';
import { PcmCapture } from './pcmCapture.ts';
import { PCM_SAMPLE_RATE } from './pcmWorklet.ts';
import { buildWav } from './wavBuilder.ts';

/** Bounds the WAV, which crosses to the service as one message. */
export const MAX_WAV_SECONDS = 240;
const COVERAGE_TOLERANCE_MS = 100;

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

/**
 * A 16 kHz copy of the microphone beside the recorder, which a local engine reads without decoding
 * anything. It answers nothing when it may have missed a part: the compressed recording has it all.
 */
export class PcmTap {
  readonly #capture: PcmCapture;
  readonly #maxSamples: number;
  #early: EarlyTranscript | null = null;
  #hasHeardAll = false;
  #frames: Int16Array<ArrayBuffer>[] = [];
  #samples = 0;
  #attachedAt: number | null = null;

  constructor({ platform, workletUrl, maxSamples = MAX_WAV_SECONDS * PCM_SAMPLE_RATE }: PcmTapNeeds) {
    this.#maxSamples = maxSamples;
    this.#capture = new PcmCapture({ platform, workletUrl, onFrame: (frame) => this.#keep(frame) });
  }

  /** Has it transcribed while it goes on, from its first sound. */
  transcribe(early: EarlyTranscript | null): void {
    this.#early = early;
    for (const frame of this.#frames) early?.take(frame);
  }

  /** Has heard the whole recording, however long it was; null as long as it may have missed a part. */
  get early(): EarlyTranscript | null {
    return this.#hasHeardAll ? this.#early : null;
  }

  /** A second microphone continues the copy of the first; the gap between them counts as missed. */
  attach(stream: MediaStream): void {
    this.#capture.attach(stream);
    this.#attachedAt ??= performance.now();
  }

  async stop(): Promise<Uint8Array<ArrayBuffer> | null> {
    const heardMs = this.#attachedAt === null ? Infinity : performance.now() - this.#attachedAt;
    const flushed = await this.#capture.flush();
    const frames = this.#frames;
    this.#hasHeardAll =
      flushed &&
      this.#samples > 0 &&
      this.#samples >= ((heardMs - COVERAGE_TOLERANCE_MS) / 1000) * PCM_SAMPLE_RATE;
    const fits = this.#samples <= this.#maxSamples;
    this.close();
    return this.#hasHeardAll && fits ? buildWav(frames, PCM_SAMPLE_RATE) : null;
  }

  close(): void {
    this.#frames = [];
    this.#capture.close();
  }

  #keep(frame: ArrayBuffer): void {
    const samples = new Int16Array(frame);
    this.#samples += samples.length;
    this.#early?.take(samples);
    if (this.#samples <= this.#maxSamples) this.#frames.push(samples);
    else this.#frames = [];
  }
}
