import { LLM_REQUEST_TIMEOUT_CODE } from '../../../shared/async/apiRetryStrategy.ts';
import { fieldsOf } from '../../../shared/looseJson.ts';
import { classifyNetworkError } from '../../../shared/networkErrors.ts';

/** Long enough to dictate on in peace, short enough for a server that comes back. */
const PAUSE_MS = 5 * 60_000;

/**
 * A model that takes a request and never answers, or is out of reach, costs one dictation its wait, not each of those
 * behind it.
 */
export class UnansweredModel {
  #last: { model: string; failure: unknown; until: number } | null = null;
  #outOfReach: string | null = null;

  /** `model` tells one that the user has chosen meanwhile, which is asked at once. */
  async ask(model: string, send: (how: { triesOnce: boolean }) => Promise<string>): Promise<string> {
    if (this.#last?.model === model && Date.now() < this.#last.until) throw this.#last.failure;
    this.#last = null;
    const triesOnce = this.#outOfReach === model;
    this.#outOfReach = null;
    try {
      return await send({ triesOnce });
    } catch (failure) {
      if (classifyNetworkError(failure)) this.#outOfReach = model;
      if (fieldsOf(failure).code === LLM_REQUEST_TIMEOUT_CODE)
        this.#last = { model, failure, until: Date.now() + PAUSE_MS };
      throw failure;
    }
  }
}
