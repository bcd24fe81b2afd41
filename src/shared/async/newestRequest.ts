/** Tells the answer to the newest request from those that were overtaken. */
export class NewestRequest {
  #generation = 0;

  /** Overtakes all earlier requests. Answers whether this one is still the newest. */
  begin(): () => boolean {
    this.#generation += 1;
    return this.join();
  }

  /** For a request that goes on where the newest one ended, and falls with it. */
  join(): () => boolean {
    const generation = this.#generation;
    return () => generation === this.#generation;
  }
}
