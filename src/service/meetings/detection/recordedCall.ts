import type { MicOwnership } from './microphone/audioActivityDetector.ts';

/** A shorter hold was a level meter or a voice assistant, not a call. */
export const SHORTEST_CALL_MS = 30_000;
/** Whoever joins later was in another conversation already, which goes on after the call. */
const JOINS_WITHIN_MS = 5 * 60_000;
/** Some programs let go of the microphone while their user is muted. He speaks again soon after the others have spoken. */
const REST_BETWEEN_CALLS_MS = 5000;

/** Who took the microphone after the recorded call. It may be the same call, joined again after a lost connection. */
export interface NextCall {
  /** The recorded one's end. */
  endedAt: number;
  beganAt: number;
}

/** The call for which a recording was begun, as far as the microphone tells of it. */
export class RecordedCall {
  readonly #startedAt: number;
  #heldSince: number | null = null;
  #isKnown = false;
  #endedAt: number | null = null;
  #othersHeardAt = -Infinity;
  #next: NextCall | null = null;

  constructor(ownership: MicOwnership, now: number) {
    this.#startedAt = now;
    this.follow(ownership, now);
  }

  /** When its program let go of the microphone for good. Null for a call that goes on, and where there was none. */
  get endedAt(): number | null {
    return this.#endedAt;
  }

  get next(): NextCall | null {
    return this.#next;
  }

  hearOthers(now: number): void {
    this.#othersHeardAt = now;
  }

  follow(ownership: MicOwnership, now: number): void {
    if (ownership === 'held') {
      const endedAt = this.#endedAt;
      if (endedAt !== null && now - Math.max(endedAt, this.#othersHeardAt) >= REST_BETWEEN_CALLS_MS)
        this.#next = { endedAt, beganAt: now };
      this.#heldSince ??= now;
      this.#endedAt = null;
      return;
    }
    const since = this.#heldSince;
    this.#heldSince = null;
    this.#isKnown ||=
      since !== null && since - this.#startedAt <= JOINS_WITHIN_MS && now - since >= SHORTEST_CALL_MS;
    if (ownership === 'unknown') this.#endedAt = null;
    else if (since !== null && this.#isKnown) this.#endedAt = now;
  }
}
