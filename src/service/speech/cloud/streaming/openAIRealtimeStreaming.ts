/*
 * Speaks the realtime transcription protocol over the connection that the base class manages. The
 * handshake answers session.created with the configuration and counts as done at session.updated;
 * after that, frames are resampled, encoded and appended. Incoming events feed a list of turns,
 * from which partial text is shown and finished turns become finals in spoken order.
 * speechStartedAt carries the start of a turn until an event takes it over. On disconnect a last
 * commit is sent, and the open turns are awaited for a limited time.
 */
import { outOfCreditDetails } from '../../../../shared/outOfCredit.ts';
import { base64Of } from '../requestParts.ts';
import type { Connection, Handshake } from './connection.ts';
import type { RealtimeService } from './realtimeServices.ts';
import { RealtimeTurns } from './realtimeTurns.ts';
import { type ClientNeeds, type SessionOptions, SocketClient } from './socketClient.ts';
import type { SessionText } from './streamingClient.ts';

export interface RealtimeEvent {
  type: string;
  /** The turn that it is about, where the service names them. */
  item_id?: string;
  delta?: string;
  transcript?: string;
  error?: { code?: string; message?: string };
}

export const TURN_COMPLETED = 'conversation.item.input_audio_transcription.completed';
export const TURN_FAILED = 'conversation.item.input_audio_transcription.failed';
export const COMMIT = { type: 'input_audio_buffer.commit' };

const WEBSOCKET_TIMEOUT_MS = 15_000;
const LAST_TURN_TIMEOUT_MS = 3000;
/** For a turn that holds the whole dictation. */
const ONLY_TURN_TIMEOUT_MS = 30_000;
/** The provider ends every session after an hour. */
const SESSION_PREEMPT_MS = 55 * 60_000;
const DEFAULT_VAD_THRESHOLD = 0.6;

/** The provider's own turn detection had committed everything already. */
export const isEmptyBuffer = ({ error }: RealtimeEvent): boolean =>
  /buffer too small|commit_empty/.test(`${error?.code} ${error?.message}`);

/** Each frame by itself, along straight lines between its samples. */
export function resample(frame: Uint8Array, ratio: number): Uint8Array {
  // The result may thus be the caller's own frame, not a copy.
  if (ratio === 1) return frame;
  // A DataView reads little-endian samples at any byte offset, where an Int16Array would throw on
  // an odd one.
  const input = new DataView(frame.buffer, frame.byteOffset, frame.byteLength);
  const count = frame.byteLength / 2;
  // Past the end the last sample is repeated. With a ratio of 1.5 the samples 0 and 300 become 0,
  // 200 and 300: the third lies at position 1.33 and has no right neighbour.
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

/** The provider sends the text of each turn as it grows. */
export class OpenAIRealtimeStreaming extends SocketClient<RealtimeEvent> {
  protected readonly label: string;
  /** Of the turn that no event has named yet. */
  protected speechStartedAt: number | null = null;
  /**
   * Stays set until the next prepare, so one failed turn makes the whole session count as
   * incomplete when it ends.
   */
  protected hasFailedTurn = false;
  readonly #service: RealtimeService;
  #turns = new RealtimeTurns();
  #isCommitAnswered = false;
  #speechStartedCount = 0;

  constructor(needs: ClientNeeds, service: RealtimeService) {
    super(needs);
    this.label = service.label;
    this.#service = service;
  }

  protected prepare({ token }: SessionOptions): Handshake<RealtimeEvent> {
    this.speechStartedAt = null;
    this.hasFailedTurn = false;
    this.#turns = new RealtimeTurns();
    this.#speechStartedCount = 0;
    return {
      open: () => this.#service.open(this.#model, token),
      // Waiting for the update rather than for session.created keeps held audio back until the
      // configuration is in force.
      confirms: ({ type }) => type === 'session.updated',
      timeoutMs: WEBSOCKET_TIMEOUT_MS,
      timeoutMessage: `${this.label} connection timeout`,
      closedEarly: (code) => new Error(`WebSocket closed before ready (code: ${code})`),
    };
  }

  protected began(connection: Connection<RealtimeEvent>): void {
    connection.keepAlive();
    connection.after(SESSION_PREEMPT_MS, () => {
      this.log('debug', 'session approaching 60min limit, requesting reconnect');
      // The session stays open here, unlike in #hearError, where it is cleaned up before the
      // callback.
      this.onSessionExpired?.({ proactive: true });
    });
  }

  protected transmit(frame: Uint8Array, connection: Connection<RealtimeEvent>): void {
    // From a 16,000 Hz capture to a service that takes 24,000 the ratio is 1.5. Without a fixed
    // rate it is 1, and the frame passes unchanged.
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
        // The turn must take its start time before the next line clears it; otherwise it would
        // seem to start now.
        this.#turns.cut(event.item_id, this.#speechStart);
        this.speechStartedAt = null;
        this.#isCommitAnswered = true;
        break;
      case 'conversation.item.input_audio_transcription.delta':
        if (!event.delta) break;
        this.#turns.grow(event.item_id, event.delta, this.#speechStart);
        this.onPartialTranscript?.(this.#turns.text);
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
  protected async endInOrder(connection: Connection<RealtimeEvent>): Promise<boolean> {
    const { audioBytesSent, completedSegments } = this;
    const facts = {
      audioBytesSent,
      segments: completedSegments.length,
      speechStartedCount: this.#speechStartedCount,
    };
    this.log('debug', 'disconnect', facts);
    // Nothing was sent, so no text is owed and there is no need to commit or wait.
    if (audioBytesSent === 0) return true;
    // Commits that the service made by its own turn detection have set this too. It is reset right
    // before sending, so that an earlier answer does not stand for this one.
    this.#isCommitAnswered = false;
    connection.send(COMMIT);
    const budget = this.#service.detectsTurns ? LAST_TURN_TIMEOUT_MS : ONLY_TURN_TIMEOUT_MS;
    // Both parts are needed. The list may be empty merely because the commit is not answered yet,
    // and an answered commit may still have its text outstanding.
    const hasAllTurns = () => this.#isCommitAnswered && this.#turns.isEmpty;
    await connection.until(hasAllTurns, budget);
    if (!hasAllTurns()) this.log('warn', 'ended with a turn still open');
    return hasAllTurns() && !this.hasFailedTurn;
  }

  /** What was heard of a turn that never came to its end is better than a gap. */
  protected override finish(): SessionText {
    for (const { text, startedAt } of this.#turns.takeAll()) this.addFinal(text, startedAt);
    return super.finish();
  }

  protected override lost(error: Error, wasClosed: boolean): void {
    // When the socket was closed, the text so far is handed over before the loss is reported.
    // finish also turns the open turns into finals.
    if (wasClosed) this.onSessionEnd?.(this.finish());
    this.reportLoss(error);
  }

  get #model(): string {
    // An empty model name falls back to the default as well, which ?? would not do.
    return this.options.model || this.#service.defaultModel;
  }

  get #speechStart(): number {
    return this.speechStartedAt ?? Date.now();
  }

  get #inputRate(): number {
    return this.#service.inputRate ?? this.options.sampleRate;
  }

  #configuration() {
    const threshold = this.options.vadThreshold ?? DEFAULT_VAD_THRESHOLD;
    const detection = { type: 'server_vad', threshold, silence_duration_ms: 600, prefix_padding_ms: 500 };
    const input = {
      format: { type: 'audio/pcm', rate: this.#inputRate },
      transcription: { model: this.#model, ...this.#service.hintsOf?.(this.options) },
      turn_detection: this.#service.detectsTurns ? detection : null,
    };
    return { type: 'transcription', audio: { input } };
  }

  #endTurn({ type, item_id, transcript = '', error }: RealtimeEvent): void {
    const hasFailed = type === TURN_FAILED;
    // A failed turn passes undefined, so its deltas stand as its text. A completed one without a
    // transcript passes '', which replaces them, and addFinal then clears the partial text.
    const wasAnnounced = this.#turns.end(item_id, hasFailed ? undefined : transcript, this.#speechStart);
    if (!wasAnnounced) {
      // Such a service answers a commit with the turn itself.
      this.#isCommitAnswered = true;
      // No committed event came to clear the start time, so it is cleared here, before the next
      // turn could inherit it.
      this.speechStartedAt = null;
    }
    if (hasFailed) {
      this.hasFailedTurn = true;
      this.log('warn', 'turn failed', error);
    }
    // A finished turn waits behind an earlier one that still runs. If B ends before A, nothing is
    // told yet; when A ends, both are told, A first.
    for (const { text, startedAt } of this.#turns.takeFinished()) this.addFinal(text, startedAt);
    // Turns that are still untold are shown again after the finals.
    if (this.#turns.text) this.onPartialTranscript?.(this.#turns.text);
  }

  #hearError(event: RealtimeEvent): void {
    // Without a handler for expiry this goes on to the branches below and is reported as an
    // ordinary error.
    if (event.error?.code === 'session_expired' && this.onSessionExpired) {
      this.log('warn', 'session expired');
      // Comes before the callback, since a cleanup afterwards would close any connection that the
      // handler opens on this client.
      this.cleanup();
      this.onSessionExpired({ proactive: false });
    } else if (isEmptyBuffer(event)) {
      // A refusal for lack of sound is also an answer: endInOrder then waits just for the turns
      // that are still open.
      this.#isCommitAnswered = true;
    } else {
      const { code, message } = event.error ?? {};
      const details =
        code === 'invalid_api_key' ? { code: 'INVALID_KEY' } : outOfCreditDetails(429, code ?? '');
      this.reportError(message ?? `${this.label} error`, details ?? {});
    }
  }
}
