/** Long enough to see that the pointer has left. */
const LEAST_AFTER_PAUSE_MS = 500;

/** For the line that shows how much is left: in twenty steps a second, since every painted frame is work. */
export const countdownAnimation = (durationMs: number) => ({
  animationDuration: `${durationMs}ms`,
  animationTimingFunction: `steps(${Math.ceil(durationMs / 50)})`,
});

/** A timer that can be held for a while. */
export class Countdown {
  readonly #end: () => void;
  #remaining: number;
  #startedAt = Date.now();
  #timer: ReturnType<typeof setTimeout> | null;

  constructor(duration: number, end: () => void) {
    this.#end = end;
    this.#remaining = duration;
    this.#timer = setTimeout(end, duration);
  }

  pause(): void {
    if (this.#timer === null) return;
    this.stop();
    this.#remaining = Math.max(0, this.#remaining - (Date.now() - this.#startedAt));
  }

  resume(): void {
    if (this.#timer !== null) return;
    this.#startedAt = Date.now();
    this.#timer = setTimeout(this.#end, Math.max(this.#remaining, LEAST_AFTER_PAUSE_MS));
  }

  stop(): void {
    if (this.#timer !== null) clearTimeout(this.#timer);
    this.#timer = null;
  }
}
