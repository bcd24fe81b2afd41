import type { ModelFailure } from '../../shared/bridge/reasoningRecords.ts';
import { messageOf } from '../../shared/messageOf.ts';

/** Windows pick their own words by the code, and fill them from the details. */
export class ModelError extends Error {
  override readonly name = 'ModelError';
  readonly code: string;
  readonly details: Record<string, unknown>;

  constructor(message: string, code: string, details: Record<string, unknown> = {}) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

export class ModelNotFoundError extends ModelError {
  constructor(modelId: string) {
    super(`Model ${modelId} not found`, 'MODEL_NOT_FOUND', { modelId });
  }
}

export const toModelFailure = (failure: unknown): ModelFailure & { success: false; error: string } => ({
  success: false,
  error: messageOf(failure),
  ...(failure instanceof ModelError && { code: failure.code, details: failure.details }),
});

/** Why is for the log: the server's own output names files and means nothing to a user. */
export const notStartedError = ({ id: modelId, name: modelName }: { id: string; name: string }): ModelError =>
  new ModelError(`${modelName} could not be started on this computer.`, 'LOCAL_SERVER_UNAVAILABLE', {
    modelId,
    modelName,
  });
