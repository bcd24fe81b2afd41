import { checkedCortiTarget } from '../../../providers/cortiTokens.ts';
import { spokenLanguage } from '../requestParts.ts';
import type { Connection, Handshake } from './connection.ts';
import { type SessionOptions, SocketClient } from './socketClient.ts';

interface Message {
  type: string;
  sessionId?: string;
  /** Of a refused configuration. */
  reason?: string;
  data?: { text?: string; isFinal?: boolean; start?: number; end?: number };
  error?: { title?: string; details?: string };
}

const WEBSOCKET_TIMEOUT_MS = 30_000;
const TERMINATION_TIMEOUT_MS = 5000;

const configurationOf = ({ language, sampleRate, keyterms }: SessionOptions) => ({
  primaryLanguage: spokenLanguage(language) ?? 'en',
  interimResults: true,
  automaticPunctuation: true,
  audioFormat: `audio/pcm; rate=${sampleRate}; channels=1; bits=16`,
  ...(keyterms?.length && { keyterms: { terms: keyterms.map((term) => ({ term })) } }),
});

export class CortiStreaming extends SocketClient<Message> {
  protected readonly label = 'Corti';
  override currentModel = 'corti-transcribe';
  #isFlushed = false;

  override finalize(): boolean {
    this.#isFlushed = false;
    return this.isConnected && this.connection?.send({ type: 'flush' }) === true;
  }

  protected prepare(options: SessionOptions): Handshake<Message> {
    const { environment, tenant } = checkedCortiTarget(options);
    const query = new URLSearchParams({ 'tenant-name': tenant, token: `Bearer ${options.token}` });
    return {
      open: () =>
        this.needs.openSocket(`wss://api.${environment}.corti.app/audio-bridge/v2/transcribe?${query}`),
      greeting: { type: 'config', configuration: configurationOf(options) },
      confirms: ({ type }) => type === 'CONFIG_ACCEPTED',
      timeoutMs: WEBSOCKET_TIMEOUT_MS,
      timeoutMessage: 'Corti WebSocket connection timeout',
      closedEarly: (code) => new Error(`Corti WebSocket closed before ready (code: ${code})`),
    };
  }

  protected began(connection: Connection<Message>): void {
    this.sessionStartedAt = Date.now();
    connection.keepAlive();
  }

  protected transmit(frame: Uint8Array, connection: Connection<Message>): void {
    connection.send(frame);
  }

  protected hear({ type, sessionId, reason, data, error }: Message): void {
    if (type === 'CONFIG_ACCEPTED') this.sessionId = sessionId ?? null;
    else if (type.startsWith('CONFIG_')) this.reportError(`Corti refused the session: ${reason || type}`);
    if (type === 'flushed') this.#isFlushed = true;
    if (type === 'error') this.reportError(error?.title || error?.details || 'Corti error');
    if (type !== 'transcript' || !data?.text) return;
    if (data.isFinal) this.addFinal(data.text, this.timeOf(data.start), this.timeOf(data.end));
    else this.onPartialTranscript?.(data.text);
  }

  /** The last finals come ahead of the flush's acknowledgement. */
  protected async endInOrder(connection: Connection<Message>): Promise<boolean> {
    this.finalize();
    await connection.until(() => this.#isFlushed, TERMINATION_TIMEOUT_MS);
    connection.send({ type: 'end' });
    this.onSessionEnd?.(this.finish());
    return this.#isFlushed;
  }
}
