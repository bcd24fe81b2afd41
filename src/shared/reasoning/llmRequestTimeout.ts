import { LLM_REQUEST_TIMEOUT_CODE } from '../async/apiRetryStrategy.ts';
import type { InferenceScope } from '../config/inferenceScopes.ts';

const REQUEST_SECONDS = 30;
const CHAT_STREAM_SECONDS = 60;
/** A whole transcript goes through a model that may think at length before it writes. */
const NOTE_SECONDS = 600;

export function getLlmRequestTimeoutSeconds(request: {
  streaming?: boolean;
  scope?: InferenceScope;
}): number {
  if (request.streaming) return CHAT_STREAM_SECONDS;
  return request.scope === 'noteFormatting' ? NOTE_SECONDS : REQUEST_SECONDS;
}

export const llmRequestTimeoutError = (seconds: number): Error =>
  Object.assign(new Error(`Request timed out after ${seconds}s`), { code: LLM_REQUEST_TIMEOUT_CODE });
