import type { AudioActivityDetector } from './microphone/audioActivityDetector.ts';
import type { RecordedCall } from './recordedCall.ts';

/** A call falls silent as it is left, and its browser may play the next one a second later. */
const LEFT_AT_ONCE_MS = 5000;
/** Each look starts a program. */
const LOOK_AGAIN_MS = 3000;
const LOOK_FOR_PROGRAM_MS = 15_000;

/**
 * The program of a call plays on while all are silent or its user is muted, and stops as he leaves. Its streams don't tell
 * one call from the next: browsers play all tabs through one, and use it again.
 */
export class CallSounds {
  readonly #microphone: Pick<AudioActivityDetector, 'listPlaying' | 'changedAt'>;
  readonly #call: RecordedCall;
  /** Some programs play through another process than they listen with. */
  #isProgramHeard = false;
  #lookedAt = -Infinity;

  constructor(microphone: Pick<AudioActivityDetector, 'listPlaying' | 'changedAt'>, call: RecordedCall) {
    this.#microphone = microphone;
    this.#call = call;
  }

  /** Called at each change of the microphone, perhaps with what was played then, and about once a second. */
  async look(known: readonly number[] | null = null): Promise<void> {
    const { changedAt } = this.#microphone;
    const now = Date.now();
    const isFree = this.#call.endedAt !== null;
    if (!isFree && (this.#isProgramHeard || !this.#call.isHeld)) return;
    const restMs = now - changedAt < LEFT_AT_ONCE_MS ? 0 : LOOK_AGAIN_MS;
    if (now - this.#lookedAt < (isFree ? restMs : LOOK_FOR_PROGRAM_MS)) return;
    this.#lookedAt = now;
    const playing = known ?? (await this.#microphone.listPlaying());
    if (!playing || changedAt !== this.#microphone.changedAt) return;
    const isHeard = playing.some((program) => this.#call.uses.isOf(program));
    if (isFree)
      this.#call.hearProgram(this.#isProgramHeard ? isHeard : playing.length > 0, known ? changedAt : now);
    else this.#isProgramHeard = isHeard;
  }
}
