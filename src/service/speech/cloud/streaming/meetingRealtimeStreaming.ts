/*
 * Runs a realtime session in which the client decides when a turn ends. Each frame that goes out
 * is also measured for loudness, and a poll commits the collected sound after a pause or once the
 * turn grows too long. While a commit waits for its answer, new sound gathers in the next turn, so
 * the times of the two are kept apart. The answer to the commit frees the way for the next one.
 */
import { computeFloat32RMS, pcm16ToFloat32 } from '../../../../shared/speech/wav.ts';
import type { Connection } from './connection.ts';
import {
  COMMIT,
  isEmptyBuffer,
  OpenAIRealtimeStreaming,
  type RealtimeEvent,
  TURN_COMPLETED,
  TURN_FAILED,
} from './openAIRealtimeStreaming.ts';

/** The sound since the last commit; all are epoch milliseconds. */
interface Turn {
  firstFrameAt: number;
  firstSpeechAt?: number;
  lastSpeechAt?: number;
}

const COMMIT_POLL_MS = 250;
const COMMIT_IDLE_MS = 600;
const MAX_TURN_MS = 30_000;
const COMMIT_ACK_TIMEOUT_MS = 20_000;
const COMMIT_DRAIN_TIMEOUT_MS = 3000;
const SPEECH_RMS_THRESHOLD = 0.003;
const SPEECH_PEAK_THRESHOLD = 0.02;

/**
 * Both limits must be met. A steady hum at 0.01 passes the RMS limit but not the peak of 0.02; a
 * lone click of 0.1 among 4000 silent samples passes the peak, but its RMS is about 0.0016.
 */
function holdsSpeech(frame: Uint8Array): boolean {
  const samples = pcm16ToFloat32(frame);
  return (
    computeFloat32RMS(samples) >= SPEECH_RMS_THRESHOLD &&
    samples.some((sample) => Math.abs(sample) >= SPEECH_PEAK_THRESHOLD)
  );
}

/** For meetings: ends each turn itself, at a pause, with one commit under way at a time. */
export class MeetingRealtimeStreaming extends OpenAIRealtimeStreaming {
  #turn: Turn | null = null;
  #committedAt: number | null = null;
  /** Of the turn that is committed. */
  #speechEndedAt: number | undefined;

  protected override began(connection: Connection<RealtimeEvent>): void {
    this.#turn = null;
    this.#committedAt = null;
    super.began(connection);
    // During a disconnect the poll stands still, because endInOrder then sends the last commit
    // itself.
    connection.every(COMMIT_POLL_MS, () => this.isDisconnecting || this.#lookForTurnEnd(Date.now()));
  }

  protected override transmit(frame: Uint8Array, connection: Connection<RealtimeEvent>): void {
    super.transmit(frame, connection);
    if (frame.byteLength === 0) return;
    const now = Date.now();
    this.#turn ??= { firstFrameAt: now };
    if (!holdsSpeech(frame)) return;
    this.#turn.firstSpeechAt ??= now;
    this.#turn.lastSpeechAt = now;
    // While a commit is unanswered, speechStartedAt belongs to the committed turn. The start of
    // newer speech waits in #turn until hear takes it over.
    if (this.#committedAt === null) this.speechStartedAt ??= this.#turn.firstSpeechAt;
  }

  protected override hear(event: RealtimeEvent): void {
    const isRefusedCommit = event.type === 'error' && this.#committedAt !== null;
    const endsTurn = isRefusedCommit || event.type === TURN_COMPLETED || event.type === TURN_FAILED;
    if (endsTurn) this.#committedAt = null;
    super.hear(event);
    if (!endsTurn) return;
    // Cleared only after super.hear, whose finals read it through addFinal.
    this.#speechEndedAt = undefined;
    // The next final is that of the turn which has been collected meanwhile.
    this.speechStartedAt = this.#turn?.firstSpeechAt ?? null;
    // An empty buffer merely means there was nothing to commit. Without onConnectionLost,
    // reportLoss would fall back to onError, which super.hear has called already; and an expired
    // session that was cleaned up there is no longer connected.
    if (isRefusedCommit && !isEmptyBuffer(event) && this.onConnectionLost && this.isConnected) {
      this.reportLoss(new Error(event.error?.message || `${this.label} commit failed`));
    }
  }

  protected override addFinal(
    transcript: string | undefined,
    startedAt: number,
    endedAt = this.#speechEndedAt,
  ): void {
    super.addFinal(transcript, startedAt, endedAt);
  }

  protected override async endInOrder(connection: Connection<RealtimeEvent>): Promise<boolean> {
    // One deadline covers both waits: that for a commit already under way and that for the last
    // one.
    const deadline = Date.now() + COMMIT_DRAIN_TIMEOUT_MS;
    const answered = () => connection.until(() => this.#committedAt === null, deadline - Date.now());
    await answered();
    if (this.#committedAt === null) {
      this.#commit();
      await answered();
    }
    return this.#committedAt === null && !this.hasFailedTurn;
  }

  #lookForTurnEnd(now: number): void {
    if (this.#committedAt !== null) {
      if (now - this.#committedAt < COMMIT_ACK_TIMEOUT_MS) return;
      this.reportLoss(new Error(`${this.label} did not finish a turn`));
    } else if (this.#turn) {
      // A turn without speech counts as heard just now, so only its 30-second limit ends it. With
      // speech last heard at 10,000 ms, a poll at 10,500 waits on and one at 10,750 commits.
      const { firstFrameAt, lastSpeechAt = now } = this.#turn;
      if (now - lastSpeechAt >= COMMIT_IDLE_MS || now - firstFrameAt >= MAX_TURN_MS) this.#commit();
    }
  }

  #commit(): void {
    // If the commit was not sent, the turn stays as it is and a later poll can try again.
    if (!this.#turn || !this.connection?.send(COMMIT)) return;
    this.#committedAt = Date.now();
    this.#speechEndedAt = this.#turn.lastSpeechAt;
    this.#turn = null;
  }
}
