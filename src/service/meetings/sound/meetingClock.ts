/**
 * The wall clock, as one meeting reads it. If that is set back, this one goes on from where it was: what is said later
 * would else stand before what was said earlier.
 */
export class MeetingClock {
  #latest = 0;
  /** What it is ahead of the wall clock by. */
  #lead = 0;

  readonly now = (): number => {
    const wall = Date.now();
    this.#lead = Math.max(this.#lead, this.#latest - wall);
    this.#latest = wall + this.#lead;
    return this.#latest;
  };

  /** For a moment that was read from the wall clock, perhaps before it was set back. */
  ofWall(time: number): number {
    const now = this.now();
    return time + this.#lead <= now ? time + this.#lead : time;
  }
}
