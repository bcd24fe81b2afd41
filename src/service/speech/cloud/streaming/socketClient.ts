import { codedError, detailsOf, type ErrorDetails } from '../../../../shared/codedError.ts';
import type { Logger } from '../../../../shared/logger.ts';
import { detailsOfStatus } from '../../../../shared/speech/failedStatus.ts';
import type { OpenSocket } from '../../../core/network/openSocket.ts';
import { withoutSecrets } from '../../../core/network/proxyFetch.ts';
import { Connection, type Handshake } from './connection.ts';
import type { ConnectOptions, DictationClient, SessionText, StreamingCallbacks } from './streamingClient.ts';

export interface ClientNeeds {
  openSocket: OpenSocket;
  logger: Logger;
}

export type SessionOptions = ConnectOptions & { sampleRate: number };

const USUAL_SAMPLE_RATE = 16_000;

/** The socket library tells the status of a refused upgrade only in its message. */
function withStatusDetails(error: Error): Error {
  const status = /^Unexpected server response: (\d+)/.exec(error.message)?.[1];
  return status ? codedError(error.message, detailsOfStatus(Number(status))) : error;
}

/** What all providers have in common: one connection at a time, its finals, and how it may end. */
export abstract class SocketClient<Message> implements DictationClient {
  onPartialTranscript: StreamingCallbacks['onPartialTranscript'];
  onFinalTranscript: StreamingCallbacks['onFinalTranscript'];
  onError: StreamingCallbacks['onError'];
  onSessionEnd: StreamingCallbacks['onSessionEnd'];
  onConnectionLost: StreamingCallbacks['onConnectionLost'];
  onSessionExpired: StreamingCallbacks['onSessionExpired'];
  completedSegments: string[] = [];
  audioBytesSent = 0;
  sessionStartedAt: number | null = null;
  sessionId: string | null = null;
  currentModel: string | undefined;

  protected abstract readonly label: string;
  protected readonly needs: ClientNeeds;
  protected options: SessionOptions = { token: '', sampleRate: USUAL_SAMPLE_RATE };
  protected connection: Connection<Message> | undefined;
  protected isDisconnecting = false;
  /** The sound that came while there is no session yet. */
  #held: Uint8Array[] | null = null;
  #isLossReported = false;

  constructor(needs: ClientNeeds) {
    this.needs = needs;
  }

  /** Forgets the last session, and says how the next one is opened. */
  protected abstract prepare(options: SessionOptions): Handshake<Message>;
  /** The session is ready, and no audio has gone out yet. */
  protected abstract began(connection: Connection<Message>): void;
  protected abstract hear(message: Message): void;
  protected abstract transmit(frame: Uint8Array, connection: Connection<Message>): void;
  /** Has the provider deliver what it still owes, within a bounded time. Answers whether it says that this is all. */
  protected abstract endInOrder(connection: Connection<Message>): Promise<boolean>;

  get isConnected(): boolean {
    return this.connection?.isReady === true;
  }

  get socketState(): number | null {
    return this.connection?.socketState ?? null;
  }

  beginConnecting(): void {
    this.#held ??= [];
  }

  async connect(options: ConnectOptions): Promise<void> {
    if (!options.token) throw codedError(`${this.label} API key is required`, { code: 'API_KEY_MISSING' });
    if (this.connection && !this.connection.hasEnded) return this.connection.ready;
    this.options = { ...options, sampleRate: options.sampleRate ?? USUAL_SAMPLE_RATE };
    this.completedSegments = [];
    this.audioBytesSent = 0;
    this.#isLossReported = false;
    return this.open();
  }

  sendAudio(frame: Uint8Array): boolean {
    if (frame.byteLength % 2 !== 0) return false;
    if (this.connection?.isReady) {
      this.audioBytesSent += frame.byteLength;
      this.transmit(frame, this.connection);
      return true;
    }
    this.#held?.push(Uint8Array.from(frame));
    return false;
  }

  finalize(): boolean {
    return false;
  }

  standBy(): void {}

  takeOver(): void {}

  async disconnect(inOrder = true): Promise<SessionText> {
    const { connection } = this;
    this.isDisconnecting = true;
    try {
      const isAll = inOrder && connection?.isReady === true && (await this.endInOrder(connection));
      return { ...this.finish(), ...(!isAll && this.audioBytesSent > 0 && { incomplete: true }) };
    } finally {
      this.cleanup();
      this.isDisconnecting = false;
    }
  }

  cleanup(): void {
    this.connection?.close();
    this.connection = undefined;
    this.sessionId = null;
    this.#held = null;
  }

  /** Opens a connection for the present options; `first` goes out ahead of whatever is sent meanwhile. */
  protected async open(first: readonly Uint8Array[] = []): Promise<void> {
    this.beginConnecting();
    const connection: Connection<Message> = new Connection(this.prepare(this.options), {
      onReady: () => {
        const frames = [...first, ...(this.#held ?? [])];
        this.#held = null;
        this.began(connection);
        for (const frame of frames) this.sendAudio(frame);
      },
      onMessage: (message) => this.hear(message),
      onLost: (error, wasClosed) => this.isDisconnecting || this.lost(error, wasClosed),
      onUnreadable: (reason) => this.log('warn', 'message parse error', { reason }),
    });
    this.connection = connection;
    try {
      await connection.ready;
    } catch (failure) {
      const refusal = withStatusDetails(this.#withoutToken(failure as Error));
      if (this.connection === connection) {
        if (this.yieldsTo(refusal)) return this.open(first);
        this.cleanup();
      }
      throw refusal;
    }
  }

  /** Whether it asks for less now, so that another attempt makes sense. */
  protected yieldsTo(_refusal: Error): boolean {
    return false;
  }

  /** The session is over, whichever way: this is all its text. */
  protected finish(): SessionText {
    return { text: this.completedSegments.join(' ') };
  }

  protected lost(error: Error, _wasClosed: boolean): void {
    this.reportLoss(error);
  }

  protected reportLoss(error: Error): void {
    if (this.#isLossReported) return;
    this.#isLossReported = true;
    this.log('warn', 'connection lost', { error: error.message });
    (this.onConnectionLost ?? this.onError)?.(error);
  }

  /** A provider that complains during the handshake will not confirm it, so nobody is kept waiting for that. */
  protected reportError(message: string, details?: ErrorDetails): void {
    const error = codedError(withoutSecrets(message, [this.options.token]), details);
    this.log('warn', 'error event', { error: error.message });
    if (this.isConnected) this.onError?.(error);
    else this.connection?.close(error);
  }

  /** Where nobody tells when its speech ended, that may be now. */
  protected addFinal(transcript: string | undefined, startedAt: number, endedAt = Date.now()): void {
    const text = transcript?.trim();
    // The turn was no speech after all, and nobody is to wait for it or to keep its partial text.
    if (text === '') this.onPartialTranscript?.('');
    if (!text) return;
    this.completedSegments.push(text);
    this.onFinalTranscript?.(this.completedSegments.join(' '), startedAt, endedAt);
  }

  /** A moment that the provider gives in seconds of its session, in epoch milliseconds. */
  protected timeOf(seconds: number | undefined): number {
    const clock = this.sessionStartedAt;
    return clock !== null && typeof seconds === 'number' ? clock + seconds * 1000 : Date.now();
  }

  protected log(level: 'debug' | 'warn', event: string, facts: object = {}): void {
    const { streamLabel: stream } = this.options;
    this.needs.logger[level](
      `${this.label} ${event}`,
      { ...(stream && { stream }), ...facts },
      'transcription',
    );
  }

  #withoutToken(error: Error): Error {
    const message = withoutSecrets(error.message, [this.options.token]);
    return message === error.message ? error : codedError(message, detailsOf(error));
  }
}
