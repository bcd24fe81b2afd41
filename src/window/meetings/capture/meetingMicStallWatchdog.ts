import { messageOf } from '../../../shared/messageOf.ts';

export type MicStallEvent =
  | { type: 'stalled'; silentMs: number; restartsSoFar: number }
  | { type: 'restarted'; reason: 'stalled'; gapMs: number; attempt: number }
  | { type: 'restart-failed'; reason: 'stalled'; attempt: number; error: string }
  /** Sound came back without a rebuild. */
  | { type: 'resumed'; gapMs: number };

interface MicStallWatchdogOptions {
  restart(): Promise<void>;
  onEvent(event: MicStallEvent): void;
  now?: () => number;
}

const MIC_STALL_MS = 4000;
/** The pause after a rebuild, by the number of rebuilds in this outage. */
const MIC_RESTART_DELAYS_MS = [0, 2000, 5000, 10_000, 30_000];

/**
 * An audio graph can stop while its track still claims to be live, so this watches the frames themselves. It serves
 * one recording, whose owner hands it every frame and a tick each second.
 */
export class MeetingMicStallWatchdog {
  readonly #options: MicStallWatchdogOptions;
  readonly #now: () => number;
  #isStopped = false;
  #isRebuilding = false;
  #lastChunkAt: number;
  #stalledSince: number | null = null;
  #attempts = 0;
  #nextAttemptAt = 0;

  constructor(options: MicStallWatchdogOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#lastChunkAt = this.#now();
  }

  stop(): void {
    this.#isStopped = true;
  }

  recordChunk(): void {
    const stalledSince = this.#stalledSince;
    this.#lastChunkAt = this.#now();
    this.#stalledSince = null;
    this.#attempts = 0;
    this.#nextAttemptAt = 0;
    if (stalledSince !== null) this.#emit({ type: 'resumed', gapMs: this.#lastChunkAt - stalledSince });
  }

  tick(): void {
    if (this.#isStopped || this.#isRebuilding) return;
    const now = this.#now();
    if (this.#stalledSince === null) {
      if (now - this.#lastChunkAt <= MIC_STALL_MS) return;
      this.#stalledSince = this.#lastChunkAt;
      this.#emit({ type: 'stalled', silentMs: now - this.#lastChunkAt, restartsSoFar: this.#attempts });
    }
    if (now >= this.#nextAttemptAt) void this.#rebuild(this.#stalledSince);
  }

  async #rebuild(gapStart: number): Promise<void> {
    const attempt = ++this.#attempts;
    this.#isRebuilding = true;
    try {
      await this.#options.restart();
      this.#stalledSince = null;
      this.#lastChunkAt = this.#now();
      this.#emit({ type: 'restarted', reason: 'stalled', gapMs: this.#lastChunkAt - gapStart, attempt });
    } catch (error) {
      this.#emit({ type: 'restart-failed', reason: 'stalled', attempt, error: messageOf(error) });
    }
    const pause = MIC_RESTART_DELAYS_MS[Math.min(this.#attempts, MIC_RESTART_DELAYS_MS.length - 1)] ?? 0;
    this.#nextAttemptAt = this.#now() + pause;
    this.#isRebuilding = false;
  }

  #emit(event: MicStallEvent): void {
    if (!this.#isStopped) this.#options.onEvent(event);
  }
}
