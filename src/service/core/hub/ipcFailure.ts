import type { IpcFailureMetadata, IpcResult } from '../../../shared/ipcResult.ts';

interface SerializedIpcError extends IpcFailureMetadata {
  error: string;
  messageKey?: string;
}

const textField = (value: unknown, field: string): string | undefined => {
  const content = typeof value === 'object' && value !== null ? Reflect.get(value, field) : undefined;
  return typeof content === 'string' && content !== '' ? content : undefined;
};

function partsOf(error: unknown): SerializedIpcError {
  const code = textField(error, 'code');
  const messageKey = textField(error, 'messageKey');
  return {
    error: textField(error, 'message') ?? String(error),
    ...(code && { code }),
    ...(messageKey && { messageKey }),
  };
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
