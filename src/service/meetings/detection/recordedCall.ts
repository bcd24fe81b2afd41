import type { MicOwnership } from './microphone/audioActivityDetector.ts';

/** A shorter hold was a level meter or a voice assistant, not a call. */
export const SHORTEST_CALL_MS = 30_000;
/** Whoever joins later was in another conversation already, which goes on after the call. */
const JOINS_WITHIN_MS = 5 * 60_000;

/** The call for which a recording was begun, as far as the microphone tells of it. */
export class RecordedCall {
  readonly #startedAt: number;
  #heldSince: number | null = null;
  #isKnown = false;
  #endedAt: number | null = null;

  constructor(ownership: MicOwnership, now: number) {
    this.#startedAt = now;
    this.follow(ownership, now);
  }

  /** When its program let go of the microphone for good. Null for a call that goes on, and where there was none. */
  get endedAt(): number | null {
    return this.#endedAt;
  }

  follow(ownership: MicOwnership, now: number): void {
    if (ownership === 'held') {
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
