interface Stoppable {
  stop(): unknown;
}

/** Owns what was started, so that whoever starts a thing registers its end on the same line. */
export class Scope {
  readonly #stops: Array<() => unknown> = [];

  own<Part extends Stoppable>(part: Part): Part {
    this.#stops.push(() => part.stop());
    return part;
  }

  onStop(stop: () => unknown): void {
    this.#stops.push(stop);
  }

  /** Newest first; one failure never strands the rest. */
  async stop(): Promise<void> {
    const failures: unknown[] = [];
    for (let stop = this.#stops.pop(); stop; stop = this.#stops.pop()) {
      try {
        await stop();
      } catch (failure) {
        failures.push(failure);
      }
    }
    if (failures.length > 0) throw new AggregateError(failures, 'Some parts did not stop');
  }
}
