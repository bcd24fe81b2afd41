import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { type AudioPlatform, resumeInBackground } from './audioPlatform.ts';
import { PCM_SAMPLE_RATE } from './pcmSampleRate.ts';
import { closeWorkletContext, PCM_PROCESSOR } from './pcmWorklet.ts';

const FLUSH_WATCHDOG_MS = 1000;

interface PcmCaptureNeeds {
  platform: Pick<AudioPlatform, 'createListeningContext' | 'createWorkletNode'>;
  workletUrl: string;
  onFrame: (samples: ArrayBuffer) => void;
}

/**
 * Hands over a microphone as 16 kHz mono 16-bit frames. Its graph takes some milliseconds to build, so
 * it is made before the microphone opens; attached later than that, it would miss the first words.
 */
export class PcmCapture {
  /** Answers whether the graph could be built. */
  readonly ready: Promise<boolean>;
  readonly #context: AudioContext;
  #node: AudioWorkletNode | null = null;
  #source: MediaStreamAudioSourceNode | null = null;
  #onFlushed: () => void = () => undefined;

  constructor(needs: PcmCaptureNeeds) {
    this.#context = needs.platform.createListeningContext(PCM_SAMPLE_RATE);
    resumeInBackground(this.#context);
    this.ready = this.#build(needs).then(
      () => true,
      () => false,
    );
  }

  async #build({ platform, workletUrl, onFrame }: PcmCaptureNeeds): Promise<void> {
    await this.#context.audioWorklet.addModule(workletUrl);
    // Mixes a stereo microphone down as the service does, so one with a single live channel is still heard.
    const node = platform.createWorkletNode(this.#context, PCM_PROCESSOR, {
      channelCount: 1,
      channelCountMode: 'explicit',
    });
    node.port.onmessage = ({ data }: MessageEvent<ArrayBuffer | 'flushed'>) => {
      if (data === 'flushed') this.#onFlushed();
      else onFrame(data);
    };
    this.#source?.connect(node);
    this.#node = node;
  }

  /** Listens to this microphone from now on instead of the one before. */
  attach(stream: MediaStream): void {
    this.#source?.disconnect();
    this.#source = this.#context.createMediaStreamSource(stream);
    if (this.#node) this.#source.connect(this.#node);
  }

  /** Ends the frames. True once every one has been handed over, false when that cannot be known. */
  flush(): Promise<boolean> {
    const flushed = this.ready.then(
      () =>
        new Promise<boolean>((resolve) => {
          if (!this.#node) return resolve(false);
          this.#onFlushed = () => resolve(true);
          this.#node.port.postMessage('stop');
        }),
    );
    return answerWithin(flushed, FLUSH_WATCHDOG_MS, false);
  }

  close(): void {
    this.#source?.disconnect();
    void this.ready.then(() => closeWorkletContext(this.#context, this.#node));
  }
}
