import { LLM_REQUEST_TIMEOUT_CODE } from '../async/apiRetryStrategy.ts';
import { codedError, type Failure, failureOf } from '../codedError.ts';
import { type Fields, fieldsOf, listOf, recordsOf, textOf } from '../looseJson.ts';
import { classifyNetworkError } from '../networkErrors.ts';

export const TRUNCATED_OUTPUT_MESSAGE_KEY = 'hooks.audioRecording.errorDescriptions.cleanupTruncated';
export const EMPTY_OUTPUT_MESSAGE_KEY = 'hooks.audioRecording.errorDescriptions.cleanupEmptyReply';

const LONGEST_QUOTED_BODY = 500;

/** Without its code, which means something else where speech is transcribed. */
export type FailureText = Omit<Failure, 'code'>;

const MESSAGE_KEYS = new Map<unknown, string>([
  ['API_KEY_MISSING', 'reasoning.errors.keyMissing'],
  [LLM_REQUEST_TIMEOUT_CODE, 'reasoning.errors.timedOut'],
]);

/** For what needs nobody's words. What else a provider refuses stands in its own. */
function usualKeyOf(error: unknown): string | undefined {
  if (classifyNetworkError(error)) return 'reasoning.errors.unreachable';
  const { code, status } = fieldsOf(error);
  return status === 401 ? 'reasoning.errors.keyRejected' : MESSAGE_KEYS.get(code);
}

export function failureTextOf(error: unknown): FailureText {
  const { code: _, ...failure } = failureOf(error);
  const messageKey = failure.messageKey ?? usualKeyOf(error);
  return { ...failure, ...(messageKey && { messageKey }) };
}

export const truncatedOutputError = (message = 'Model output was truncated'): Error =>
  Object.assign(new Error(message), { messageKey: TRUNCATED_OUTPUT_MESSAGE_KEY });

export const emptyOutputError = (message = 'Model returned an empty response'): Error =>
  Object.assign(new Error(message), { messageKey: EMPTY_OUTPUT_MESSAGE_KEY });

/** The answer ended before the provider had said that it was whole. */
export const brokenOffError = (): Error =>
  Object.assign(new Error('The answer broke off before its end'), {
    messageKey: 'reasoning.errors.brokenOff',
  });

const TRUNCATED_FINISHES: ReadonlySet<unknown> = new Set([
  'length',
  'max_tokens',
  'model_context_window_exceeded',
]);

export interface WantsWholeReply {
  requireCompleteOutput?: boolean | undefined;
  tellCutOutput?: boolean | undefined;
}
/** Whether a reply that the output limit cut off is a failure. */
export const isCutFailure = ({ requireCompleteOutput, tellCutOutput }: WantsWholeReply): boolean =>
  requireCompleteOutput === true || tellCutOutput === true;

export const isTruncatedFinish = (reason: unknown): boolean => TRUNCATED_FINISHES.has(reason);

/** Null for a plain clean-up, which then leaves the dictation as it was spoken. */
export function emptyReplyError(
  label: string,
  config: { requireCompleteOutput?: boolean; systemPrompt?: string },
  incomplete: boolean,
): Error | null {
  if (incomplete) return truncatedOutputError('Model ran out of output tokens before producing a response');
  if (config.requireCompleteOutput) return emptyOutputError();
  if (!config.systemPrompt) return null;
  return codedError(`${label} returned empty response`, { messageKey: 'agentMode.chat.emptyResponse' });
}

const trimmed = (value: unknown) => textOf(value).trim();

/** Of an error inside a stream. */
export function errorMessageOf(error: unknown, fallback: string): string {
  const { message, error: inner } = fieldsOf(error);
  return trimmed(error) || trimmed(message) || trimmed(fieldsOf(inner).message) || fallback;
}

/** A message's content is a text or a list of parts. */
export const contentText = (content: unknown): string =>
  textOf(content) ||
  recordsOf(content)
    .map(({ text }) => textOf(text))
    .join('');

function validationDetail({ detail }: Fields): string {
  const entries = recordsOf(detail)
    .filter(({ msg }) => trimmed(msg))
    .map(({ loc, msg }) => [trimmed(listOf(loc).at(-1)), trimmed(msg)].filter(Boolean).join(': '));
  return trimmed(detail) || entries.join('; ');
}

function quoted(values: unknown[]): string {
  const structure = values.find((value) => typeof value === 'object' && value !== null);
  const text = structure ? JSON.stringify(structure) : '';
  return text.length > LONGEST_QUOTED_BODY ? `${text.slice(0, LONGEST_QUOTED_BODY)}…` : text;
}

/** The sentence that says what is wrong, if there is one. Every provider wraps it in a shape of its own. */
export function refusalSentence(payload: unknown): string {
  const { error, message } = fieldsOf(payload);
  return (
    trimmed(fieldsOf(error).message) ||
    trimmed(message) ||
    [message, error, payload].map(fieldsOf).map(validationDetail).find(Boolean) ||
    trimmed(error)
  );
}

export function extractApiErrorMessage(payload: unknown, fallback: string): string {
  const { error, message, detail } = fieldsOf(payload);
  return (
    refusalSentence(payload) || quoted([message, detail, error]) || fallback.trim() || 'Unknown API error'
  );
}

/** The header holds seconds or a date. */
export function parseRetryAfterSeconds(header: string | null, now = Date.now()): number | undefined {
  if (!header?.trim()) return undefined;
  const seconds = Number.isFinite(Number(header))
    ? Number(header)
    : Math.round((Date.parse(header) - now) / 1000);
  return Number.isNaN(seconds) ? undefined : Math.max(0, seconds);
}
