import type { WebSocket } from 'ws';
import type { Connection, Handshake } from './connection.ts';
import { base64Of, type ClientNeeds, type SessionOptions, SocketClient } from './socketClient.ts';

export interface RealtimeEvent {
  type: string;
  delta?: string;
  transcript?: string;
  error?: { code?: string; message?: string };
}

/** A service that speaks the realtime protocol. */
export interface RealtimeService {
  label: string;
  defaultModel: string;
  /** The only rate that it takes; without one it takes the rate of the capture. */
  inputRate?: number;
  open(model: string, key: string): Promise<WebSocket>;
}

export const TURN_COMPLETED = 'conversation.item.input_audio_transcription.completed';
export const TURN_FAILED = 'conversation.item.input_audio_transcription.failed';
export const COMMIT = { type: 'input_audio_buffer.commit' };

const WEBSOCKET_TIMEOUT_MS = 15_000;
const DISCONNECT_TIMEOUT_MS = 3000;
const LIVE_TRANSCRIBE_COMMIT_TIMEOUT_MS = 30_000;
/** The provider ends every session after an hour. */
const SESSION_PREEMPT_MS = 55 * 60_000;
const DEFAULT_VAD_THRESHOLD = 0.6;

const openAiService = ({ openSocket }: ClientNeeds): RealtimeService => ({
  label: 'OpenAI Realtime',
  defaultModel: 'gpt-4o-mini-transcribe',
  inputRate: 24_000,
  open: (_model, key) =>
    openSocket('wss://api.openai.com/v1/realtime?intent=transcription', { Authorization: `Bearer ${key}` }),
});

/** The provider's own turn detection had committed everything already. */
export const isEmptyBuffer = ({ error }: RealtimeEvent): boolean =>
  /buffer too small|commit_empty/.test(`${error?.code} ${error?.message}`);

/** Each frame by itself, along straight lines between its samples. */
export function resample(frame: Uint8Array, ratio: number): Uint8Array {
  if (ratio === 1) return frame;
  const input = new DataView(frame.buffer, frame.byteOffset, frame.byteLength);
  const count = frame.byteLength / 2;
  const sampleAt = (index: number) => input.getInt16(Math.min(index, count - 1) * 2, true);
  const output = new Int16Array(Math.floor(count * ratio));
  for (let index = 0; index < output.length; index++) {
    const position = index / ratio;
    const before = Math.floor(position);
    output[index] = Math.round(
      sampleAt(before) + (sampleAt(before + 1) - sampleAt(before)) * (position - before),
    );
  }
  return new Uint8Array(output.buffer);
}

/** The provider cuts the sound into turns, and sends the text of each as it grows. */
export class OpenAIRealtimeStreaming extends SocketClient<RealtimeEvent> {
  protected readonly label: string;
  protected currentPartial = '';
  protected speechStartedAt: number | null = null;
  readonly #service: RealtimeService;
  /** Cut by the provider, and not transcribed yet. */
  #openTurns = 0;
  #isCommitAnswered = false;
  #speechStartedCount = 0;

  constructor(needs: ClientNeeds, service = openAiService(needs)) {
    super(needs);
    this.label = service.label;
    this.#service = service;
  }

  protected prepare({ token }: SessionOptions): Handshake<RealtimeEvent> {
    this.currentPartial = '';
    this.speechStartedAt = null;
    this.#openTurns = 0;
    this.#speechStartedCount = 0;
    return {
      open: () => this.#service.open(this.#model, token),
      confirms: ({ type }) => type === 'session.updated',
      timeoutMs: WEBSOCKET_TIMEOUT_MS,
      timeoutMessage: `${this.label} connection timeout`,
      closedEarly: (code) => new Error(`WebSocket closed before ready (code: ${code})`),
    };
  }

  protected began(connection: Connection<RealtimeEvent>): void {
    connection.keepAlive({ expectsPong: true });
    connection.after(SESSION_PREEMPT_MS, () => {
      this.log('debug', 'session approaching 60min limit, requesting reconnect');
      this.onSessionExpired?.({ proactive: true });
    });
  }

  protected transmit(frame: Uint8Array, connection: Connection<RealtimeEvent>): void {
    const audio = base64Of(resample(frame, this.#inputRate / this.options.sampleRate));
    connection.send({ type: 'input_audio_buffer.append', audio });
  }

  protected hear(event: RealtimeEvent): void {
    switch (event.type) {
      case 'session.created':
        this.connection?.send({ type: 'session.update', session: this.#configuration() });
        break;
      case 'input_audio_buffer.speech_started':
        this.speechStartedAt = Date.now();
        this.#speechStartedCount += 1;
        break;
      case 'input_audio_buffer.committed':
        this.#openTurns += 1;
        this.#isCommitAnswered = true;
        break;
      case 'conversation.item.input_audio_transcription.delta':
        this.currentPartial += event.delta ?? '';
        if (event.delta) this.onPartialTranscript?.(this.currentPartial);
        break;
      case TURN_COMPLETED:
      case TURN_FAILED:
        this.#endTurn(event);
        break;
      case 'error':
        this.#hearError(event);
    }
  }

  /** A turn that the provider cut just before the end is waited for too, or the last sentence would be lost. */
  protected async endInOrder(connection: Connection<RealtimeEvent>): Promise<void> {
    const { audioBytesSent, completedSegments } = this;
    const facts = {
      audioBytesSent,
      segments: completedSegments.length,
      speechStartedCount: this.#speechStartedCount,
    };
    this.log('debug', 'disconnect', facts);
    if (audioBytesSent === 0) return;
    this.#isCommitAnswered = false;
    connection.send(COMMIT);
    const budget = this.#isLiveTranscribe ? LIVE_TRANSCRIBE_COMMIT_TIMEOUT_MS : DISCONNECT_TIMEOUT_MS;
    const hasAllTurns = () => this.#isCommitAnswered && this.#openTurns === 0;
    await connection.until(hasAllTurns, budget);
    if (connection.isReady && !hasAllTurns()) this.log('warn', 'commit timeout, using accumulated text');
  }

  protected override lost(error: Error, wasClosed: boolean): void {
    if (wasClosed) this.onSessionEnd?.(this.finish());
    this.reportLoss(error);
  }

  get #model(): string {
    return this.options.model || this.#service.defaultModel;
  }

  get #inputRate(): number {
    return this.#service.inputRate ?? this.options.sampleRate;
  }

  /** Such a model takes no turn detection: its one turn ends with the commit. */
  get #isLiveTranscribe(): boolean {
    return this.#model.startsWith('gpt-live-transcribe');
  }

  #configuration() {
    const threshold = this.options.vadThreshold ?? DEFAULT_VAD_THRESHOLD;
    const detection = { type: 'server_vad', threshold, silence_duration_ms: 600, prefix_padding_ms: 500 };
    const input = {
      format: { type: 'audio/pcm', rate: this.#inputRate },
      transcription: { model: this.#model },
      turn_detection: this.#isLiveTranscribe ? null : detection,
    };
    return { type: 'transcription', audio: { input } };
  }

  #endTurn({ type, transcript, error }: RealtimeEvent): void {
    // A service that does not announce its turns answers a commit with the turn itself.
    if (this.#openTurns === 0) this.#isCommitAnswered = true;
    else this.#openTurns -= 1;
    if (type === TURN_FAILED) {
      this.log('debug', 'turn failed', error);
      return;
    }
    const startedAt = this.speechStartedAt ?? Date.now();
    this.currentPartial = '';
    this.speechStartedAt = null;
    this.addFinal(transcript, startedAt);
  }

  #hearError(event: RealtimeEvent): void {
    if (event.error?.code === 'session_expired' && this.onSessionExpired) {
      this.log('warn', 'session expired');
      this.cleanup();
      this.onSessionExpired({ proactive: false });
    } else if (isEmptyBuffer(event)) {
      this.#isCommitAnswered = true;
    } else {
      const details = event.error?.code === 'invalid_api_key' ? { code: 'INVALID_KEY' } : {};
      this.reportError(event.error?.message ?? `${this.label} error`, details);
    }
  }
}
