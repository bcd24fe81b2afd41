import type { AudioPlatform } from './audioPlatform.ts';
import { PcmCapture } from './pcmCapture.ts';
import { PCM_SAMPLE_RATE } from './pcmWorklet.ts';
import { buildWav } from './wavBuilder.ts';

/** Bounds the WAV, which crosses to the service as one message. */
const MAX_SECONDS = 240;
const COVERAGE_TOLERANCE_MS = 100;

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
  #frames: Int16Array<ArrayBuffer>[] = [];
  #samples = 0;
  #attachedAt: number | null = null;

  constructor({ platform, workletUrl, maxSamples = MAX_SECONDS * PCM_SAMPLE_RATE }: PcmTapNeeds) {
    this.#maxSamples = maxSamples;
    this.#capture = new PcmCapture({ platform, workletUrl, onFrame: (frame) => this.#keep(frame) });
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
    const isWhole =
      this.#samples > 0 &&
      this.#samples <= this.#maxSamples &&
      this.#samples >= ((heardMs - COVERAGE_TOLERANCE_MS) / 1000) * PCM_SAMPLE_RATE;
    this.close();
    return flushed && isWhole ? buildWav(frames, PCM_SAMPLE_RATE) : null;
  }

  close(): void {
    this.#frames = [];
    this.#capture.close();
  }

  #keep(frame: ArrayBuffer): void {
    const samples = new Int16Array(frame);
    this.#samples += samples.length;
    if (this.#samples <= this.#maxSamples) this.#frames.push(samples);
    else this.#frames = [];
  }
}
