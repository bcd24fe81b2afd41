/** What lets a caller tell one failure from another, and a window say it in the user's language. */
export interface ErrorDetails {
  code?: string | undefined;
  messageKey?: string | undefined;
}

export const codedError = (message: string, { code, messageKey }: ErrorDetails = {}): Error & ErrorDetails =>
  Object.assign(new Error(message), code && { code }, messageKey && { messageKey });

/** Anything may be thrown; these are the details that it carries. */
export function detailsOf(error: unknown): ErrorDetails {
  const { code, messageKey } = Object(error) as Record<string, unknown>;
  return {
    ...(typeof code === 'string' && { code }),
    ...(typeof messageKey === 'string' && { messageKey }),
  };
}
