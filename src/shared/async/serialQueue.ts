/** Runs tasks one after the other, in the order they were given. A failed task never blocks the next. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve();

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#tail.then(task);
    this.#tail = result.catch(() => undefined);
    return result;
  }

  /** Settles when everything queued so far has ended. */
  async idle(): Promise<void> {
    await this.#tail;
  }
}
