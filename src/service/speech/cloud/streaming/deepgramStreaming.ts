import type { Connection, Handshake } from './connection.ts';
import { type SessionOptions, SocketClient, spokenLanguage } from './socketClient.ts';
import type { SessionText } from './streamingClient.ts';

interface Message {
  type: string;
  request_id?: string;
  channel?: { alternatives?: Array<{ transcript?: string }> };
  is_final?: boolean;
  from_finalize?: boolean;
  start?: number;
  description?: string;
}

const WEBSOCKET_TIMEOUT_MS = 30_000;
const TERMINATION_TIMEOUT_MS = 5000;
const KEEPALIVE_INTERVAL_MS = 3000;
const LIVENESS_TIMEOUT_MS = 2500;
/** Only sound keeps a socket open that has carried none yet. */
const SILENCE_FRAME = new Uint8Array(3200);
const NOVA3_LANGUAGES = new Set(
  (
    'ar be bn bs bg ca hr cs da nl en et fi fr de el he hi hu id it ja kn ko lv lt mk ms mr no fa pl pt ro ru ' +
    'sr sk sl es sv tl ta te tr uk ur vi multi'
  ).split(' '),
);

/** The language decides, so that one which the newer model lacks still works. */
const modelFor = (language?: string): string =>
  !language || NOVA3_LANGUAGES.has(language.split('-')[0]?.toLowerCase() ?? '') ? 'nova-3' : 'nova-2';

function socketAddress({ sampleRate, keyterms = [], ...options }: SessionOptions): string {
  const language = spokenLanguage(options.language);
  const model = modelFor(language);
  const query = new URLSearchParams({
    encoding: 'linear16',
    sample_rate: String(sampleRate),
    channels: '1',
    model,
    punctuate: 'true',
    interim_results: 'true',
    ...(language && { language }),
  });
  for (const term of keyterms.filter(Boolean))
    query.append(model === 'nova-3' ? 'keyterm' : 'keywords', term);
  return `wss://api.deepgram.com/v1/listen?${query}`;
}

/** The provider says nothing until there is sound, so an open socket is a session. */
export class DeepgramStreaming extends SocketClient<Message> {
  protected readonly label = 'Deepgram';
  #isStandingBy = false;
  /** What a socket that stood by was given, until it has shown that it still hears. */
  #unanswered: Uint8Array[] | null = null;
  #replacement: Promise<void> | null = null;

  override finalize(): boolean {
    return this.connection?.send({ type: 'Finalize' }) ?? false;
  }

  override standBy(): void {
    this.#isStandingBy = true;
    this.connection?.send(SILENCE_FRAME);
  }

  override takeOver(): void {
    this.#isStandingBy = false;
    this.#unanswered = [];
    this.sessionStartedAt = Date.now();
    this.connection?.after(LIVENESS_TIMEOUT_MS, () => this.#replaceIfDeaf());
  }

  /** The sound that waits for a new socket is worth a moment. */
  override async disconnect(inOrder = true): Promise<SessionText> {
    if (inOrder && this.#replacement) {
      await Promise.race([this.#replacement, this.connection?.until(() => false, TERMINATION_TIMEOUT_MS)]);
    }
    return super.disconnect(inOrder);
  }

  protected prepare(options: SessionOptions): Handshake<Message> {
    this.#isStandingBy = false;
    this.#unanswered = null;
    this.currentModel = modelFor(spokenLanguage(options.language));
    return {
      open: () => this.needs.openSocket(socketAddress(options), { Authorization: `Token ${options.token}` }),
      timeoutMs: WEBSOCKET_TIMEOUT_MS,
      timeoutMessage: 'Deepgram WebSocket connection timeout',
      closedEarly: (code) => new Error(`WebSocket closed before ready (code: ${code})`),
    };
  }

  protected began(connection: Connection<Message>): void {
    this.sessionStartedAt = Date.now();
    let bytesAtLastLook = this.audioBytesSent;
    connection.every(KEEPALIVE_INTERVAL_MS, () => {
      const isQuiet = bytesAtLastLook === this.audioBytesSent;
      bytesAtLastLook = this.audioBytesSent;
      if (isQuiet) connection.send(this.#isStandingBy ? SILENCE_FRAME : { type: 'KeepAlive' });
    });
  }

  protected transmit(frame: Uint8Array, connection: Connection<Message>): void {
    this.#unanswered?.push(Uint8Array.from(frame));
    connection.send(frame);
  }

  protected hear(message: Message): void {
    if (message.type === 'Metadata') this.sessionId = message.request_id ?? null;
    if (message.type === 'Error') this.reportError(message.description || 'Deepgram error');
    if (message.type !== 'Results' || this.#isStandingBy) return;
    this.#unanswered = null;
    const transcript = message.channel?.alternatives?.[0]?.transcript;
    if (message.is_final || message.from_finalize) this.addFinal(transcript, this.timeOf(message.start));
    else if (transcript) this.onPartialTranscript?.(transcript);
  }

  protected async endInOrder(connection: Connection<Message>): Promise<void> {
    if (connection.send({ type: 'CloseStream' })) await connection.until(() => false, TERMINATION_TIMEOUT_MS);
  }

  #replaceIfDeaf(): void {
    const replay = this.#unanswered;
    if (!replay || this.isDisconnecting) return;
    this.log('warn', 'warm connection unresponsive, reconnecting', { audioBytesSent: this.audioBytesSent });
    this.cleanup();
    this.audioBytesSent = 0;
    this.#replacement = this.open(replay)
      .catch((failure) => this.reportLoss(failure))
      .finally(() => {
        this.#replacement = null;
      });
  }
}
