import { isAbortError } from '../../../shared/async/abortError.ts';
import type { PreparedCapture } from '../types.ts';

/** Preparations are guesses that the window may decline; a forgotten one would keep the microphone open. */
const PREPARED_MAX_AGE_MS = 10_000;

interface PreparedMicCaptureNeeds {
  dispose: (capture: PreparedCapture) => void;
  onActiveChange: (active: boolean) => void;
}

/** Holds the one microphone that was opened ahead of a likely dictation. */
export class PreparedMicCapture {
  readonly #needs: PreparedMicCaptureNeeds;
  #prepared: PreparedCapture | null = null;
  #pending: { capture: Promise<PreparedCapture | null>; cancellation: AbortController } | null = null;
  #inFlight = 0;
  #expiry: ReturnType<typeof setTimeout> | undefined;
  #reportedActive = false;

  constructor(needs: PreparedMicCaptureNeeds) {
    this.#needs = needs;
  }

  /** An abandoned opening still owns the device until it settles. */
  get active(): boolean {
    return this.#prepared !== null || this.#inFlight > 0;
  }

  /** Opens the microphone once, however often it is asked; answers null when a cancel comes first. */
  prepare(open: (signal: AbortSignal) => Promise<PreparedCapture>): Promise<PreparedCapture | null> {
    if (this.#prepared) return Promise.resolve(this.#prepared);
    if (!this.#pending) {
      const cancellation = new AbortController();
      this.#pending = { capture: this.#acquire(open, cancellation.signal), cancellation };
    }
    return this.#pending.capture;
  }

  async #acquire(
    open: (signal: AbortSignal) => Promise<PreparedCapture>,
    signal: AbortSignal,
  ): Promise<PreparedCapture | null> {
    this.#inFlight += 1;
    this.#reportActive();
    try {
      const capture = await open(signal);
      if (signal.aborted) {
        this.#needs.dispose(capture);
        return null;
      }
      this.#prepared = capture;
      this.#expiry = setTimeout(() => this.cancel(), PREPARED_MAX_AGE_MS);
      return capture;
    } catch (error) {
      if (signal.aborted && isAbortError(error)) return null;
      throw error;
    } finally {
      this.#inFlight -= 1;
      if (!signal.aborted) this.#pending = null;
      this.#reportActive();
    }
  }

  /** Hands over what was prepared, or null; the caller then opens the microphone itself and meets any failure there. */
  async take(): Promise<PreparedCapture | null> {
    await this.#pending?.capture.catch(() => null);
    const capture = this.#prepared;
    this.#forgetPrepared();
    return capture;
  }

  cancel(): void {
    this.#pending?.cancellation.abort();
    this.#pending = null;
    if (this.#prepared) this.#needs.dispose(this.#prepared);
    this.#forgetPrepared();
  }

  #forgetPrepared(): void {
    clearTimeout(this.#expiry);
    this.#prepared = null;
    this.#reportActive();
  }

  #reportActive(): void {
    if (this.active === this.#reportedActive) return;
    this.#reportedActive = this.active;
    this.#needs.onActiveChange(this.active);
  }
}

/** Ends what a preparation has heard and keeps its microphone open. */
export function discardPreRoll(capture: PreparedCapture): void {
  capture.recorder?.stop();
  capture.recorder = null;
  capture.pcmTap?.close();
  capture.pcmTap = null;
  capture.livePreview?.forgetBacklog();
}
