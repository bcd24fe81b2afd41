import type { ReasoningConfig } from '../bridge/reasoningRecords.ts';
import { fieldsOf, recordsOf, textOf } from '../looseJson.ts';
import { emptyOutputError, isCutFailure, isTruncatedFinish, truncatedOutputError } from './replyErrors.ts';

/** Blocks of thinking may come first, and there may be no text at all. */
export const extractAnthropicText = (reply: unknown): string =>
  recordsOf(fieldsOf(reply).content)
    .map(({ type, text }) => (type === 'text' ? textOf(text) : ''))
    .join('');

function describeMissingAnthropicText(stopReason: string | null): string {
  if (isTruncatedFinish(stopReason))
    return `Anthropic returned no text before hitting a limit (${stopReason})`;
  return `Anthropic response contained no text content${stopReason ? ` (stop_reason: ${stopReason})` : ''}`;
}

export function finishAnthropicReply(
  text: string,
  stopReason: string | null,
  config: ReasoningConfig,
): string {
  if (stopReason === 'refusal') throw new Error('Claude declined this request (stop_reason: refusal)');
  if (isTruncatedFinish(stopReason) && isCutFailure(config)) throw truncatedOutputError();
  if (!text.trim()) throw emptyOutputError(describeMissingAnthropicText(stopReason));
  return text.trim();
}
