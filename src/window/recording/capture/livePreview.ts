import type { SerialQueue } from '../../../shared/async/serialQueue.ts';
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
  /** The service listens to one dictation at a time, and the last words of one may still be on their way. */
  turns: SerialQueue;
  /** The engine's text becomes the transcript, so it has to hear every word. */
  commitsText: boolean;
}

/** Feeds a local engine while the user speaks. What it hears before it is its turn is kept back for it. */
export class LivePreview {
  readonly commitsText: boolean;
  readonly #needs: LivePreviewNeeds;
  readonly #capture: PcmCapture;
  #backlog: Uint8Array<ArrayBuffer>[] | null = [];
  #isClosed = false;

  constructor(needs: LivePreviewNeeds) {
    this.#needs = needs;
    this.commitsText = needs.commitsText;
    this.#capture = new PcmCapture({ ...needs, onFrame: (frame) => this.#pass(frame) });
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
    const { bridge, turns } = this.#needs;
    void turns.run(() => {
      if (this.#isClosed) return;
      bridge.startDictationPreview(options).catch(() => undefined);
      const backlog = this.#backlog ?? [];
      this.#backlog = null;
      for (const frame of backlog) bridge.sendDictationPreviewAudio(frame);
    });
  }

  /** Answers the text that an online model has committed, or null when it may have missed something. */
  end({ showCleanup }: { showCleanup: boolean }): Promise<string | null> {
    const { bridge, turns } = this.#needs;
    return turns.run(async () => {
      const flushed = await this.#capture.flush();
      this.close();
      const answer = await bridge.stopDictationPreview({ showCleanup, flushed }).catch(() => null);
      return answer?.streamed ? (answer.text ?? null) : null;
    });
  }

  close(): void {
    this.#isClosed = true;
    this.#capture.close();
  }

  #pass(frame: ArrayBuffer): void {
    const bytes = new Uint8Array(frame);
    if (this.#backlog) this.#backlog.push(bytes);
    else this.#needs.bridge.sendDictationPreviewAudio(bytes);
  }
}
