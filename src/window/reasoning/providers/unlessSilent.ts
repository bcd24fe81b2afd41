/*
 * Wraps a fetch so that a timer aborts it when the server stays silent too long. The timer starts
 * with the request, restarts with each piece of the body and stops at its end or on failure.
 */
import { LLM_REQUEST_TIMEOUT_CODE } from '../../../shared/async/apiRetryStrategy.ts';
import { codedError } from '../../../shared/codedError.ts';

/** Seconds in which something must come. */
export interface SilenceLimits {
  /**
   * Runs on past the headers until the first piece of the body.
   */
  beforeAnswer: number;
  within: number;
}

/** Gives up on a server that has fallen silent. What happens between two requests takes nothing of their time. */
export const unlessSilent =
  (send: typeof fetch, { beforeAnswer, within }: SilenceLimits): typeof fetch =>
  async (address, options = {}) => {
    const silence = new AbortController();
    const timeout = codedError('Streaming request timed out', { code: LLM_REQUEST_TIMEOUT_CODE });
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = () => clearTimeout(timer);
    function wait(seconds: number): void {
      stop();
      timer = setTimeout(() => silence.abort(timeout), seconds * 1000);
    }
    wait(beforeAnswer);
    const signal = AbortSignal.any([silence.signal, ...(options.signal ? [options.signal] : [])]);
    try {
      const response = await send(address, { ...options, signal });
      if (!response.body) {
        stop();
        return response;
      }
      const heard = new TransformStream<Uint8Array, Uint8Array>({
        transform(piece, out) {
          // With a limit of 45, pieces 40 seconds apart can go on without end.
          wait(within);
          out.enqueue(piece);
        },
        flush: stop,
      });
      return new Response(response.body.pipeThrough(heard), response);
    } catch (failure) {
      stop();
      // The reason carries the timeout's code, or the caller's own reason for stopping.
      throw signal.aborted ? signal.reason : failure;
    }
  };
