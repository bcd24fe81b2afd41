import processorSource from './pcmStreamingProcessor.js?raw';

export const PCM_SAMPLE_RATE = 16_000;
export const PCM_PROCESSOR = 'pcm-streaming-processor';

/** The address of the worklet module, made on first use and kept until it is released. */
export class PcmWorklet {
  #url: string | null = null;

  getWorkletBlobUrl(): string {
    this.#url ??= URL.createObjectURL(new Blob([processorSource], { type: 'text/javascript' }));
    return this.#url;
  }

  release(): void {
    if (this.#url) URL.revokeObjectURL(this.#url);
    this.#url = null;
  }
}
