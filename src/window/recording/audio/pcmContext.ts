import type { AudioPlatform } from './audioPlatform.ts';
import { PCM_SAMPLE_RATE, type PcmWorklet } from './pcmWorklet.ts';

/** The 16 kHz audio context that streamed dictations share, with the worklet loaded once. */
export class PcmContext {
  readonly #platform: Pick<AudioPlatform, 'createListeningContext'>;
  readonly #worklet: PcmWorklet;
  #context: AudioContext | null = null;
  #moduleLoaded: Promise<void> | null = null;

  constructor(platform: Pick<AudioPlatform, 'createListeningContext'>, worklet: PcmWorklet) {
    this.#platform = platform;
    this.#worklet = worklet;
  }

  /** Ready for a worklet node. */
  async getOrCreate(): Promise<AudioContext> {
    if (!this.#context || this.#context.state === 'closed') {
      this.#context = this.#platform.createListeningContext(PCM_SAMPLE_RATE);
      this.#moduleLoaded = null;
    }
    const context = this.#context;
    if (context.state === 'suspended') await context.resume();
    this.#moduleLoaded ??= context.audioWorklet.addModule(this.#worklet.getUrl());
    try {
      await this.#moduleLoaded;
    } catch (error) {
      this.#moduleLoaded = null;
      throw error;
    }
    return context;
  }

  close(): void {
    if (this.#context && this.#context.state !== 'closed') this.#context.close().catch(() => undefined);
    this.#context = null;
  }
}
