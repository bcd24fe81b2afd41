import type { MeetingSystemAudioInterruption } from '../../../shared/bridge/meetingRecords.ts';

type Reason = MeetingSystemAudioInterruption['reason'];

export interface WatchdogNeeds {
  /** Null where the window captures, which the service cannot restart. */
  capture: { stop(): Promise<void>; start(): Promise<void>; isGone(): boolean } | null;
  /** Only a source that delivers in every period, silent or not, is faulty when it pauses. */
  watchesDelivery: boolean;
  onInterrupted(report: { reason: Reason; recovering: boolean }): void;
  onResumed(report?: { recovered: true }): void;
  now?: () => number;
}

const STALL_MS = 6000;
const GONE_QUIET_MS = 180_000;
const MAX_RESTARTS = 3;
const SLOW_RETRY_MS = 60_000;
/** Ticks further apart mean that the machine slept or the service was blocked. */
const TICK_GAP_MS = 5000;

const ignore = () => undefined;

/**
 * Watches the system sound of one recording, where a dead capture and a quiet call look alike. Its owner hands it
 * every chunk and a tick now and then.
 */
export class MeetingSystemAudioWatchdog {
  readonly #needs: WatchdogNeeds;
  readonly #now: () => number;
  #isStopped = false;
  #lastTickAt: number | undefined;
  #lastChunkAt: number | undefined;
  #lastAudibleAt: number | undefined;
  #restarts = 0;
  #restartPhase: 'stopping' | 'starting' | null = null;
  #isReplacementInvalidated = false;
  #isQuietReported = false;
  #givenUp: { retryAt: number; retried: boolean } | null = null;

  constructor(needs: WatchdogNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  stop(): void {
    this.#isStopped = true;
  }

  recordChunk(audible: boolean): void {
    if (this.#isStopped) return;
    this.#lastChunkAt = this.#now();
    if (audible) this.#lastAudibleAt = this.#lastChunkAt;
    if (this.#givenUp?.retried) {
      this.#givenUp = null;
      this.#restarts = 0;
      this.#isQuietReported = false;
      this.#needs.onResumed({ recovered: true });
    } else if (audible && this.#isQuietReported && !this.#givenUp) {
      this.#isQuietReported = false;
      this.#needs.onResumed();
    }
  }

  reportDeviceInvalidated(): void {
    // The capture that is being replaced has nothing to say; its replacement may complain as soon as it starts.
    if (this.#restartPhase === 'starting') this.#isReplacementInvalidated = true;
    this.#requestRestart('device_invalidated');
  }

  tick(): void {
    const now = this.#now();
    if (now - (this.#lastTickAt ?? now) > TICK_GAP_MS) this.#judgeAnewFrom(now);
    this.#lastTickAt = now;
    if (this.#isStopped || this.#restartPhase) return;
    if (this.#givenUp) {
      this.#retrySilently(this.#givenUp.retryAt, now);
    } else if (this.#needs.watchesDelivery && now - (this.#lastChunkAt ?? now) > STALL_MS) {
      this.#requestRestart('no_audio_delivered');
    } else if (this.#needs.capture?.isGone()) {
      this.#requestRestart('device_invalidated');
    } else if (!this.#isQuietReported && now - (this.#lastAudibleAt ?? now) > GONE_QUIET_MS) {
      // Only reported: a restart would lose sound of a capture that may well be working.
      this.#isQuietReported = true;
      this.#needs.onInterrupted({ reason: 'gone_quiet', recovering: false });
    }
  }

  #judgeAnewFrom(now: number): void {
    if (this.#lastChunkAt !== undefined) this.#lastChunkAt = now;
    if (this.#lastAudibleAt !== undefined) this.#lastAudibleAt = now;
  }

  #requestRestart(reason: Reason): void {
    if (this.#isStopped || this.#givenUp || this.#restartPhase) return;
    const recovering = this.#restarts < MAX_RESTARTS;
    if (recovering) {
      this.#restarts++;
      void this.#restart().then(() => this.#afterRestart());
    } else {
      this.#givenUp = { retryAt: this.#now() + SLOW_RETRY_MS, retried: false };
    }
    this.#needs.onInterrupted({ reason, recovering });
  }

  #afterRestart(): void {
    this.#lastChunkAt = this.#now();
    this.#judgeAnewFrom(this.#lastChunkAt);
    if (this.#isReplacementInvalidated) this.#requestRestart('device_invalidated');
  }

  #retrySilently(retryAt: number, now: number): void {
    const { watchesDelivery, capture } = this.#needs;
    const isStalled = watchesDelivery && now - (this.#lastChunkAt ?? -Infinity) > STALL_MS;
    if (now < retryAt || !(isStalled || capture?.isGone())) return;
    this.#givenUp = { retryAt: now + SLOW_RETRY_MS, retried: true };
    void this.#restart();
  }

  /** A restart that fails is judged like any other: by what the capture delivers afterwards. */
  async #restart(): Promise<void> {
    const { capture } = this.#needs;
    this.#restartPhase = 'stopping';
    this.#isReplacementInvalidated = false;
    await capture?.stop().catch(ignore);
    if (!this.#isStopped) {
      this.#restartPhase = 'starting';
      await capture?.start().catch(ignore);
      if (this.#isStopped) await capture?.stop().catch(ignore);
    }
    this.#restartPhase = null;
  }
}
