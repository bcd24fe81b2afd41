/**
 * The time of day, as one meeting reads it: by the clock that nobody can set. What is said would else stand before what was
 * said earlier, or hours after it.
 */
export class MeetingClock {
  readonly #startedAt = Date.now() - performance.now();

  readonly now = (): number => Math.round(this.#startedAt + performance.now());

  /** For a moment that was read from the wall clock, perhaps before that was set. */
  ofWall(time: number): number {
    const now = this.now();
    const moved = time + now - Date.now();
    const [earlier, later] = [Math.min(time, moved), Math.max(time, moved)];
    return later <= now ? later : earlier;
  }
}
