import { stopTracks } from '../../recording/microphone/mediaTracks.ts';
import type { OpenPcmPipeline, PcmPipeline } from './pcmPipeline.ts';

const recordingHasEnded = (): Error => new Error('Meeting recording is no longer active');

/** One source of sound of one recording. Whatever reaches it after its end is let go at once. */
export class SoundInput {
  readonly #open: OpenPcmPipeline;
  readonly #onFrame: (frame: Uint8Array) => void;
  #stream: MediaStream | null = null;
  #pipeline: PcmPipeline | null = null;
  #isClosed = false;

  constructor(open: OpenPcmPipeline, onFrame: (frame: Uint8Array) => void) {
    this.#open = open;
    this.#onFrame = onFrame;
  }

  get stream(): MediaStream | null {
    return this.#stream;
  }

  get analyser(): AnalyserNode | null {
    return this.#pipeline?.analyser ?? null;
  }

  /** Takes the stream in the place of the one before, without listening to it yet. */
  async hold(stream: MediaStream): Promise<void> {
    await this.release();
    if (this.#isClosed) stopTracks(stream);
    else this.#stream = stream;
  }

  /** Begins to cut the held stream into frames. */
  async listen(): Promise<MediaStream> {
    const stream = this.#stream;
    const pipeline = stream && (await this.#open(stream, this.#onFrame));
    if (!stream || stream !== this.#stream) {
      await pipeline?.close();
      throw recordingHasEnded();
    }
    this.#pipeline = pipeline;
    return stream;
  }

  /** The graph stays as it is. */
  replaceStream(stream: MediaStream): void {
    if (!this.#pipeline) throw recordingHasEnded();
    this.#pipeline.replaceStream(stream);
    this.#stream = stream;
  }

  async release(): Promise<void> {
    const [stream, pipeline] = [this.#stream, this.#pipeline];
    this.#stream = null;
    this.#pipeline = null;
    await pipeline?.close();
    if (stream) stopTracks(stream);
  }

  close(): Promise<void> {
    this.#isClosed = true;
    return this.release();
  }
}
