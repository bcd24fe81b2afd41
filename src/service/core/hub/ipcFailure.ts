import { type ErrorDetails, failureOf } from '../../../shared/codedError.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';

interface SerializedIpcError extends ErrorDetails {
  error: string;
}

function partsOf(thrown: unknown): SerializedIpcError {
  const { message: error, ...details } = failureOf(thrown);
  return { error: error || String(thrown), ...details };
}

/** The answer that tells a window of a failure without losing its code. */
export const toIpcFailure = (error: unknown): IpcResult & { success: false; error: string } => ({
  success: false,
  ...partsOf(error),
});

/** For requests whose caller raises the error again: it answers the error's parts instead of failing. */
export function serializeIpcError<Arguments extends unknown[], Answer>(
  handler: (...args: Arguments) => Answer | Promise<Answer>,
): (...args: Arguments) => Promise<Answer | SerializedIpcError> {
  return async (...args) => {
    try {
      return await handler(...args);
    } catch (error) {
      return partsOf(error);
    }
  };
}
