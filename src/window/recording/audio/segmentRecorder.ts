/** Pieces are handed over this often, so that even a very short recording carries sound. */
const RECORDING_TIMESLICE_MS = 250;

/** Records one microphone, from its construction until it is stopped or the microphone dies, into one piece. */
export class SegmentRecorder {
  /** Answers all that was recorded, once the last of it has arrived. */
  readonly finished: Promise<Blob>;
  readonly #recorder: MediaRecorder;
  readonly #chunks: Blob[] = [];
  #onPiece: ((piece: Blob) => void) | undefined;

  constructor(recorder: MediaRecorder) {
    this.#recorder = recorder;
    recorder.ondataavailable = ({ data }) => {
      if (data.size === 0) return;
      this.#chunks.push(data);
      this.#onPiece?.(data);
    };
    this.finished = new Promise((resolve) => {
      recorder.onstop = () => resolve(this.recorded);
    });
    recorder.start(RECORDING_TIMESLICE_MS);
  }

  get isRecording(): boolean {
    return this.#recorder.state === 'recording';
  }

  /** So far. */
  get recorded(): Blob {
    return new Blob(this.#chunks, { type: this.#recorder.mimeType || 'audio/webm' });
  }

  get hasAudio(): boolean {
    return this.#chunks.length > 0;
  }

  /** Hands over what was recorded so far, and then each piece as it comes. */
  follow(onPiece: (piece: Blob) => void): void {
    for (const piece of this.#chunks) onPiece(piece);
    this.#onPiece = onPiece;
  }

  stop(): void {
    if (this.#recorder.state !== 'inactive') this.#recorder.stop();
  }
}
