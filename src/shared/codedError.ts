import { isRecord, textOf } from './looseJson.ts';
import { messageOf } from './messageOf.ts';

/** What lets a caller tell one failure from another, and a window say it in the user's language. */
export interface ErrorDetails {
  code?: string | undefined;
  /** The text that says it. */
  messageKey?: string | undefined;
  /** What that text names. A value may be a failure itself. */
  messageParams?: Readonly<Record<string, unknown>> | undefined;
}

/** A failure as it travels between processes, and as it is kept. */
export interface Failure extends ErrorDetails {
  /** In English, or in a provider's own words. */
  message: string;
}

export const codedError = (
  message: string,
  { code, messageKey, messageParams }: ErrorDetails = {},
): Error & ErrorDetails =>
  Object.assign(
    new Error(message),
    code && { code },
    messageKey && { messageKey },
    messageParams && { messageParams },
  );

/** Anything may be thrown; these are the details that it carries. */
export function detailsOf(error: unknown): ErrorDetails {
  const { code, messageKey, messageParams } = Object(error) as Record<string, unknown>;
  return {
    ...(textOf(code) && { code: textOf(code) }),
    ...(textOf(messageKey) && { messageKey: textOf(messageKey) }),
    ...(isRecord(messageParams) && { messageParams }),
  };
}

export const failureOf = (error: unknown): Failure => ({ message: messageOf(error), ...detailsOf(error) });
