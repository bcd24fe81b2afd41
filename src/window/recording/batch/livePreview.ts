import type { AudioPlatform } from '../audio/audioPlatform.ts';
import { PcmCapture } from '../audio/pcmCapture.ts';
import type { RecordingBridge } from '../recordingBridge.ts';

type PreviewBridge = Pick<
  RecordingBridge,
  'startDictationPreview' | 'sendDictationPreviewAudio' | 'stopDictationPreview'
>;

interface LivePreviewNeeds {
  platform: Pick<AudioPlatform, 'createListeningContext' | 'createWorkletNode'>;
  workletUrl: string;
  bridge: PreviewBridge;
  /** The engine's text becomes the transcript, so it has to hear every word. */
  commitsText: boolean;
}

/** Feeds a local engine while the user speaks. What it hears before the recording begins is kept back for it. */
export class LivePreview {
  readonly commitsText: boolean;
  readonly #capture: PcmCapture;
  readonly #bridge: PreviewBridge;
  #backlog: Uint8Array<ArrayBuffer>[] | null = [];

  constructor({ platform, workletUrl, bridge, commitsText }: LivePreviewNeeds) {
    this.commitsText = commitsText;
    this.#bridge = bridge;
    this.#capture = new PcmCapture({ platform, workletUrl, onFrame: (frame) => this.#pass(frame) });
  }

  attach(stream: MediaStream): void {
    this.#capture.attach(stream);
  }

  /** Drops what was heard before the user meant to dictate. */
  forgetBacklog(): void {
    this.#backlog = [];
  }

  /** The service takes frames from the moment it has the request, so they follow at once. */
  begin(options: Parameters<PreviewBridge['startDictationPreview']>[0]): void {
    this.#bridge.startDictationPreview(options).catch(() => undefined);
    const backlog = this.#backlog ?? [];
    this.#backlog = null;
    for (const frame of backlog) this.#bridge.sendDictationPreviewAudio(frame);
  }

  /** Answers whether the service has got every frame. */
  async end(): Promise<boolean> {
    const flushed = await this.#capture.flush();
    this.close();
    return flushed;
  }

  close(): void {
    this.#capture.close();
  }

  #pass(frame: ArrayBuffer): void {
    const bytes = new Uint8Array(frame);
    if (this.#backlog) this.#backlog.push(bytes);
    else this.#bridge.sendDictationPreviewAudio(bytes);
  }
}
