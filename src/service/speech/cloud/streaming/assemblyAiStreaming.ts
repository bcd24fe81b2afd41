/*
 * Streams sound to AssemblyAI over a WebSocket and turns its messages into partial and final
 * transcripts. prepare resets the session's state and describes the handshake, which is complete
 * when a Begin message arrives; transmit cuts the sound into frames, and hear sorts the replies.
 * An ended turn is held in a single slot until its formatted form, a message of another turn or
 * the end of the session settles it.
 */
import { spokenLanguage } from '../requestParts.ts';
import type { Connection, Handshake } from './connection.ts';
import { type SessionOptions, SocketClient } from './socketClient.ts';
import type { SessionText } from './streamingClient.ts';

interface Message {
  type: string;
  id?: string;
  configuration?: { model?: string };
  turn_order?: number;
  transcript?: string;
  /** In milliseconds of the session's sound. */
  words?: Array<{ start: number; end: number }>;
  end_of_turn?: boolean;
  turn_is_formatted?: boolean;
  audio_duration_seconds?: number;
  error?: string;
}

const WEBSOCKET_TIMEOUT_MS = 30_000;
const TERMINATION_TIMEOUT_MS = 5000;
/** The provider ends a session at a shorter frame, and advises against longer ones. */
const MIN_FRAME_MS = 50;
const MAX_FRAME_MS = 250;
const MOST_KEYTERMS = 100;

/** Told the language, it hears no other. The quicker models are each made for theirs. */
const TAKES_LANGUAGES = /^universal-3/;

function socketAddress({
  token,
  sampleRate,
  model,
  language,
  minTurnSilence,
  maxTurnSilence,
  keyterms,
}: SessionOptions) {
  // Drops the region, so "de-CH" becomes "de"; "auto" leaves no language at all.
  const spoken = spokenLanguage(language)?.split('-')[0];
  const query = new URLSearchParams({
    sample_rate: String(sampleRate),
    encoding: 'pcm_s16le',
    format_turns: 'true',
    token,
    ...(model && { speech_model: model }),
    ...(minTurnSilence !== undefined && { min_turn_silence: String(minTurnSilence) }),
    ...(maxTurnSilence !== undefined && { max_turn_silence: String(maxTurnSilence) }),
    ...(keyterms?.length && { keyterms_prompt: JSON.stringify(keyterms.slice(0, MOST_KEYTERMS)) }),
    ...(spoken && TAKES_LANGUAGES.test(model ?? '') && { language_codes: JSON.stringify([spoken]) }),
  });
  return `wss://streaming.assemblyai.com/v3/ws?${query}`;
}

/** Each turn ends twice, first as bare words and then formatted, and becomes final once. */
export class AssemblyAiStreaming extends SocketClient<Message> {
  protected readonly label = 'AssemblyAI';
  /** Too little for a frame. */
  #rest: Uint8Array = new Uint8Array();
  /**
   * Starts below zero so that turn 0 counts as new.
   */
  #lastFinalOrder = -1;
  /** Ended, and still waiting for its formatted form. */
  #bareTurn: { order: number; text: string; startedAt: number; endedAt: number } | null = null;
  #audioDuration: number | undefined;
  #isTerminated = false;

  /**
   * Asks the provider to end the current turn now. False if there is no connection or its socket
   * is not open.
   */
  override finalize(): boolean {
    return this.connection?.send({ type: 'ForceEndpoint' }) ?? false;
  }

  protected prepare(options: SessionOptions): Handshake<Message> {
    // These fields would outlive a session. A last order left at 7, for example, would make
    // #hearTurn drop turns 0 to 7 of the next one.
    this.#rest = new Uint8Array();
    this.#lastFinalOrder = -1;
    this.#bareTurn = null;
    this.#audioDuration = undefined;
    this.#isTerminated = false;
    return {
      open: () => this.needs.openSocket(socketAddress(options)),
      confirms: ({ type }) => type === 'Begin',
      timeoutMs: WEBSOCKET_TIMEOUT_MS,
      timeoutMessage: 'AssemblyAI WebSocket connection timeout',
      closedEarly: (code) => new Error(`AssemblyAI WebSocket closed before ready (code: ${code})`),
    };
  }

  protected began(connection: Connection<Message>): void {
    this.sessionStartedAt = Date.now();
    connection.keepAlive();
  }

  protected transmit(frame: Uint8Array, connection: Connection<Message>): void {
    // A sample takes two bytes: at 16000 Hz, 50 ms are 1600 bytes and 250 ms are 8000. Rounding up
    // before doubling keeps the length even, so that no sample is split between frames.
    const bytesOf = (milliseconds: number) => Math.ceil((this.options.sampleRate * milliseconds) / 1000) * 2;
    let rest = this.#rest.length === 0 ? frame : Buffer.concat([this.#rest, frame]);
    // At 16000 Hz, 9000 bytes go out as one frame of 8000, and the other 1000 are below the
    // minimum and wait for the next call.
    while (rest.length >= bytesOf(MIN_FRAME_MS)) {
      connection.send(rest.subarray(0, bytesOf(MAX_FRAME_MS)));
      rest = rest.subarray(bytesOf(MAX_FRAME_MS));
    }
    // A copy, since subarray is only a view of memory that the caller may fill again.
    this.#rest = Uint8Array.from(rest);
  }

  protected hear(message: Message): void {
    switch (message.type) {
      case 'Begin':
        this.#hearBegin(message);
        break;
      case 'Turn':
        this.#hearTurn(message);
        break;
      case 'Termination':
        // Stored before finish runs, because finish puts the duration into the result.
        this.#audioDuration = message.audio_duration_seconds;
        this.#isTerminated = true;
        this.cleanup();
        this.onSessionEnd?.(this.finish());
        break;
      case 'Error':
        this.reportError(message.error || 'AssemblyAI error');
    }
  }

  protected async endInOrder(connection: Connection<Message>): Promise<boolean> {
    // Waits only if the request went out. The answer stays false when no Termination arrives in
    // time.
    if (connection.send({ type: 'Terminate' }))
      await connection.until(() => this.#isTerminated, TERMINATION_TIMEOUT_MS);
    return this.#isTerminated;
  }

  protected override finish(): SessionText {
    // Comes before super.finish, so that a turn that was never formatted still counts with its
    // bare words.
    this.#settleBareTurn();
    return {
      ...super.finish(),
      ...(this.#audioDuration !== undefined && { audioDuration: this.#audioDuration }),
    };
  }

  protected override lost(error: Error): void {
    // Keeps the words of an ended turn that would otherwise go down with the connection.
    this.#settleBareTurn();
    this.reportLoss(error);
  }

  /** The provider ignores what it does not know, so a wrong model would go unnoticed. */
  #hearBegin({ id, configuration }: Message): void {
    const [requested, applied] = [this.options.model, configuration?.model];
    this.sessionId = id ?? null;
    if (requested && applied && requested !== applied) {
      this.log('warn', 'applied a different speech model than requested', { requested, applied });
    }
  }

  /**
   * A message without an order is taken for the turn after the last final one.
   */
  #hearTurn({
    turn_order: order = this.#lastFinalOrder + 1,
    transcript = '',
    words = [],
    ...turn
  }: Message): void {
    // Skips late messages of a settled turn, and transcripts without any letter or digit, such as
    // "...".
    if (order <= this.#lastFinalOrder || !/[\p{L}\p{N}]/u.test(transcript)) return;
    // A message of another turn ends the wait for the held one's formatted form.
    if (this.#bareTurn?.order !== order) this.#settleBareTurn();
    if (turn.end_of_turn) {
      const timeOf = (milliseconds?: number) => this.timeOf(milliseconds && milliseconds / 1000);
      const [startedAt, endedAt] = [timeOf(words[0]?.start), timeOf(words.at(-1)?.end)];
      // If turn 3 ends as "hello there" and then comes as "Hello there.", the second overwrites
      // the first in the slot and is settled just below, so only it becomes final. Until then the
      // bare words are shown as a partial.
      this.#bareTurn = { order, text: transcript, startedAt, endedAt };
    }
    if (turn.end_of_turn && turn.turn_is_formatted) this.#settleBareTurn();
    else this.onPartialTranscript?.(transcript);
  }

  #settleBareTurn(): void {
    const turn = this.#bareTurn;
    if (!turn) return;
    // Emptied first, so that settling again adds nothing; the raised order below shuts out later
    // messages of this turn.
    this.#bareTurn = null;
    this.#lastFinalOrder = turn.order;
    this.addFinal(turn.text, turn.startedAt, turn.endedAt);
  }
}
