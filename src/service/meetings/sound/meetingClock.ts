/**
 * The time of day, as one meeting reads it: by the clock that nobody can set. What is said would else stand before what was
 * said earlier, or hours after it. It lies behind by as long as the computer has slept during the meeting, which is no part
 * of it.
 */
export class MeetingClock {
  readonly #startedAt = Date.now() - performance.now();
  readonly #behind: number;

  constructor(behind = 0) {
    this.#behind = behind;
  }

  readonly now = (): number => Math.round(this.#startedAt + performance.now() - this.#behind);

  /** For a recent moment of the wall clock. */
  readonly ofPast = (time: number): number => this.now() - (Date.now() - time);

  /** For a moment that was read from the wall clock, perhaps before that was set, or from this one. */
  ofWall(time: number): number {
    const now = this.now();
    const moved = time + now - Date.now();
    const [earlier, later] = [Math.min(time, moved), Math.max(time, moved)];
    return later <= now ? later : earlier;
  }
}
