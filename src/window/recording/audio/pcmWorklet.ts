import { delay } from '../../../shared/async/delay.ts';
import processorSource from './pcmStreamingProcessor.js?raw';

export const PCM_PROCESSOR = 'pcm-streaming-processor';
/** By then the audio thread has heard of the stop and let go of the processor. */
const PROCESSOR_END_MS = 300;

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

/**
 * Ends a worklet's node with its context. A page never forgets a node, nor the microphone behind it, whose context
 * closes while its processor still runs.
 */
export async function closeWorkletContext(
  context: AudioContext,
  node: AudioWorkletNode | null,
): Promise<void> {
  if (node) {
    node.port.postMessage('stop');
    node.disconnect();
    await delay(PROCESSOR_END_MS);
  }
  if (context.state !== 'closed') await context.close().catch(() => undefined);
}
