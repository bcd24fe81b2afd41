interface Waiting {
  key: string | symbol;
  enter(): void;
}

/**
 * Shares one thing that can be set up in several ways. Tasks that want it the same way run together; one that wants
 * it another way waits until they have ended, and nobody overtakes it.
 */
export class SharedTurns {
  #key: string | symbol = '';
  #inside = 0;
  #waiting: Waiting[] = [];

  /** A signal that fires while the task still waits takes it out of the queue. */
  async run<Result>(key: string, task: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    if (signal?.aborted) throw signal.reason;
    await this.#enter(key, signal);
    try {
      return await task();
    } finally {
      this.#inside--;
      this.#admitWaiting();
    }
  }

  /**
   * For a task that is inside and has to set the thing up anew: runs `change` once the others have ended. Whoever comes
   * meanwhile waits.
   */
  async alone<Result>(change: () => Promise<Result>): Promise<Result> {
    const key = this.#key;
    const entered = new Promise<void>((enter) => this.#waiting.unshift({ key: Symbol('alone'), enter }));
    this.#inside--;
    this.#admitWaiting();
    await entered;
    try {
      return await change();
    } finally {
      this.#key = key;
      this.#admitWaiting();
    }
  }

  #enter(key: string, signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.#waiting = this.#waiting.filter((other) => other !== waiting);
        this.#admitWaiting();
        reject(signal?.reason);
      };
      const enter = () => {
        signal?.removeEventListener('abort', leave);
        resolve();
      };
      const waiting = { key, enter };
      signal?.addEventListener('abort', leave, { once: true });
      this.#waiting.push(waiting);
      this.#admitWaiting();
    });
  }

  #admitWaiting(): void {
    for (let next = this.#waiting[0]; next; next = this.#waiting[0]) {
      if (this.#inside > 0 && next.key !== this.#key) return;
      this.#waiting.shift();
      this.#key = next.key;
      this.#inside++;
      next.enter();
    }
  }
}
