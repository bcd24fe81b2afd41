import type { WebSocket } from 'ws';
import { deferred } from '../../../shared/async/deferred.ts';
import type { Logger } from '../../../shared/logger.ts';
import { pcm16ToFloat32 } from '../../../shared/speech/wav.ts';
import { connectTo } from './parakeetConnection.ts';
import { createOnlineAccumulator } from './parakeetWsResult.ts';

export const ONLINE_FINISH_IDLE_TIMEOUT_MS = 10_000;

export interface OnlineStreamCallbacks {
  /** Gets the whole text so far, each time it has changed. */
  onUpdate?(text: string): void;
  /** The connection broke before everything was recognised. */
  onError?(error: Error): void;
}

export interface StreamedText {
  text: string;
  /** The end of what was said may be missing. */
  truncated: boolean;
}

/** Speech that the online server hears while it is spoken. */
export class OnlineTranscriptionStream {
  readonly #socket: WebSocket;
  readonly #callbacks: OnlineStreamCallbacks;
  readonly #logger: Logger;
  readonly #heard = createOnlineAccumulator();
  readonly #outcome = deferred<StreamedText>();
  /** Spoken before the connection stood. */
  readonly #waiting: Float32Array[] = [];
  #toldText = '';
  #isFinishing = false;
  #isSettled = false;
  #isTruncated = false;
  #idleTimeoutMs = ONLINE_FINISH_IDLE_TIMEOUT_MS;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(port: number, callbacks: OnlineStreamCallbacks, logger: Logger) {
    this.#callbacks = callbacks;
    this.#logger = logger;
    this.#socket = connectTo(port);
    this.#socket.on('open', () => {
      for (const samples of this.#waiting.splice(0)) this.#send(samples);
      if (this.#isFinishing) this.#send('Done');
    });
    this.#socket.on('message', (message) => this.#hear(String(message)));
    this.#socket.on('error', (error) => this.#break(error));
    this.#socket.on('close', () =>
      this.#break(new Error('connection closed before transcription completed')),
    );
  }

  /** Settles with the stream, however it ends. */
  get ended(): Promise<StreamedText> {
    return this.#outcome.promise;
  }

  sendFloat32(samples: Float32Array): void {
    if (this.#isSettled) return;
    // The server was told that there is no more.
    if (this.#isFinishing) this.#isTruncated = true;
    else if (this.#isOpen) this.#send(samples);
    else this.#waiting.push(samples);
  }

  sendPcm16(bytes: Uint8Array): void {
    this.sendFloat32(pcm16ToFloat32(bytes));
  }

  /** Answers the text once all that was sent is recognised, or the server has said nothing for too long. Never fails. */
  finish({ idleTimeoutMs = ONLINE_FINISH_IDLE_TIMEOUT_MS } = {}): Promise<StreamedText> {
    if (!this.#isFinishing && !this.#isSettled) {
      this.#isFinishing = true;
      this.#idleTimeoutMs = idleTimeoutMs;
      if (this.#isOpen) this.#send('Done');
      this.#waitForMore();
    }
    return this.ended;
  }

  /** Ends the stream at once, with the text that it has. */
  abort(): void {
    this.#settle();
    this.#socket.terminate();
  }

  get #isOpen(): boolean {
    return this.#socket.readyState === this.#socket.OPEN;
  }

  #send(data: Float32Array | string): void {
    this.#socket.send(data, (error) => {
      if (!error || this.#isSettled) return;
      this.#isTruncated = true;
      this.#logger.debug('parakeet-ws online stream send error', { error: error.message }, 'whisper');
    });
  }

  #hear(message: string): void {
    if (this.#isSettled) return;
    if (message === 'Done!') {
      this.#settle();
      this.#socket.close();
      return;
    }
    if (this.#isFinishing) this.#waitForMore();
    const text = this.#heard.push(message);
    if (text === this.#toldText) return;
    this.#toldText = text;
    if (text) this.#callbacks.onUpdate?.(text);
  }

  /** As long as results come, however slowly, nothing is lost. */
  #waitForMore(): void {
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      const message = 'parakeet-ws online finish timed out; result may be truncated';
      this.#logger.warn(message, undefined, 'whisper');
      this.#isTruncated = true;
      this.abort();
    }, this.#idleTimeoutMs);
  }

  #break(error: Error): void {
    if (this.#isSettled) return;
    this.#logger.warn('parakeet-ws online stream error', { error: error.message }, 'whisper');
    this.#isTruncated = true;
    this.#callbacks.onError?.(error);
    this.#settle();
  }

  #settle(): void {
    if (this.#isSettled) return;
    this.#isSettled = true;
    clearTimeout(this.#idleTimer);
    this.#outcome.resolve({ text: this.#heard.text, truncated: this.#isTruncated });
  }
}
