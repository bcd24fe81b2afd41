import type { ProcessingPipeline } from '../types.ts';
import type { EngineState } from './engineState.ts';

/**
 * Says who owns the processing of a finished recording. Work that holds a cancelled or superseded
 * pipeline delivers nothing, whatever it finds when its wait is over.
 */
export class ProcessingPipelines {
  readonly #state: EngineState;
  #active: ProcessingPipeline | null = null;
  #cancellationGeneration = 0;

  constructor(state: EngineState) {
    this.#state = state;
  }

  start(): ProcessingPipeline {
    this.#active = { cancellationGeneration: this.#cancellationGeneration };
    return this.#active;
  }

  isActive(pipeline: ProcessingPipeline): boolean {
    return pipeline === this.#active;
  }

  shouldAbandon(pipeline: ProcessingPipeline): boolean {
    return !this.isActive(pipeline) || pipeline.cancellationGeneration !== this.#cancellationGeneration;
  }

  /** Ends the processing and reports idle; false when another one has taken over. */
  settle(pipeline: ProcessingPipeline): boolean {
    if (!this.isActive(pipeline)) return false;
    this.#active = null;
    if (this.#state.isProcessing) {
      this.#state.isProcessing = false;
      this.#state.callbacks.onStateChange?.({ isRecording: false, isProcessing: false });
    }
    return true;
  }

  cancel(): void {
    this.#cancellationGeneration += 1;
  }

  /** Another kind of recording takes over: cancelled work that still settles must not report idle for it. */
  supersede(): void {
    this.#active = null;
  }
}
