import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { unlessAborted } from '../../../shared/async/unlessAborted.ts';
import type { AudioManagerState } from '../types.ts';
import type { Dictation } from './dictation.ts';
import { changeState, type EngineState } from './engineState.ts';

/** GNOME tells of Escape later than of the key that ended the recording. */
const LATE_ESCAPE_MS = 1000;

/** Makes the texts of dictations that have been spoken, one after the other, so that they arrive in their order. */
export class DictationWork {
  readonly #state: EngineState;
  readonly #queue = new SerialQueue();
  /** Those whose text the user still waits for, and since when. */
  readonly #awaited = new Map<Dictation, number>();

  constructor(state: EngineState) {
    this.#state = state;
  }

  /** `work` never fails. A cancelled one may go on, but nobody waits for it. */
  add(dictation: Dictation, work: () => Promise<void>, change: Partial<AudioManagerState> = {}): void {
    dictation.wasSpoken = true;
    this.#awaited.set(dictation, performance.now());
    changeState(this.#state, { ...change, isProcessing: true });
    void this.#queue
      .run(() => unlessAborted(work(), dictation.signal))
      .catch((failure) => {
        if (!dictation.isCancelled) throw failure;
      })
      .finally(() => this.settle(dictation));
  }

  /** For a text that is there already: only those that were spoken before it come first. */
  inTurn(dictation: Dictation, act: () => void): void {
    const isNext = [...this.#awaited.keys()].every(({ begunAt }) => begunAt >= dictation.begunAt);
    if (isNext) act();
    else void this.#queue.run(act);
  }

  /** The user waits for it no longer, though its work may not quite have ended. */
  settle(dictation: Dictation): void {
    if (this.#awaited.delete(dictation) && this.#awaited.size === 0)
      changeState(this.#state, { isProcessing: false });
  }

  /** `last` is one that was spoken until just now. Answers whether there was anything to cancel. */
  cancel(which: 'all' | 'last' = 'all'): boolean {
    const justNow = performance.now() - LATE_ESCAPE_MS;
    const awaited = [...this.#awaited];
    const chosen = which === 'all' ? awaited : awaited.slice(-1).filter(([, since]) => since > justNow);
    for (const [dictation] of chosen) dictation.cancel();
    for (const [dictation] of chosen) this.settle(dictation);
    return chosen.length > 0;
  }
}
