import { type Deferred, deferred } from '../../../shared/async/deferred.ts';

/** Whether the user holds his hotkey. Keys that are pressed for another program meanwhile go wrong. */
export class HeldKeys {
  #held: Deferred<void> | null = null;

  hold(): void {
    this.#held ??= deferred();
  }

  release(): void {
    this.#held?.resolve();
    this.#held = null;
  }

  readonly whenUp = async <Result>(act: () => Promise<Result>): Promise<Result> => {
    while (this.#held) await this.#held.promise;
    return act();
  };
}
