import { attempt } from '../../../shared/attempt.ts';
import { textOf } from '../../../shared/looseJson.ts';
import { isCutFailure, type WantsWholeReply } from '../../../shared/reasoning/replyErrors.ts';
import { ModelError } from '../modelError.ts';

export interface ChatReply {
  content: string;
  /** What the model thought before it answered. */
  reasoning: string;
  finishReason: string;
}

interface Choice {
  message?: { content?: unknown; reasoning_content?: unknown };
  delta?: Choice['message'];
  finish_reason?: unknown;
}

/** Of a whole reply, or of one piece of a streamed one. */
export function parseReply(json: string): ChatReply {
  const { message, delta, finish_reason }: Choice = JSON.parse(json)?.choices?.[0] ?? {};
  const { content, reasoning_content } = message ?? delta ?? {};
  return {
    content: textOf(content),
    reasoning: textOf(reasoning_content),
    finishReason: textOf(finish_reason),
  };
}

/** Puts a streamed reply together, and passes on each piece of its answer but none of its thoughts. */
export function createStreamCollector(onDelta: (text: string) => void) {
  const reply: ChatReply = { content: '', reasoning: '', finishReason: '' };
  let unfinishedLine = '';
  let failure = '';
  const take = (line: string) => {
    const data = /^\s*data:(.*)/s.exec(line)?.[1] ?? '';
    const piece = attempt(() => parseReply(data), null);
    if (!piece) return;
    failure ||= textOf(JSON.parse(data)?.error?.message);
    reply.content += piece.content;
    reply.reasoning += piece.reasoning;
    reply.finishReason = piece.finishReason || reply.finishReason;
    if (piece.content) onDelta(piece.content);
  };
  return {
    add(text: string): void {
      const lines = (unfinishedLine + text).split('\n');
      unfinishedLine = lines.pop() ?? '';
      lines.forEach(take);
    },
    /** A server that fails in the middle of a reply has sent its status already, and says so in the stream. */
    finish(): ChatReply {
      take(unfinishedLine);
      if (failure) throw new Error(`llama-server request failed: ${failure}`);
      if (!reply.finishReason) throw new Error('llama-server ended its reply early');
      return reply;
    },
  };
}

export function settleReply(
  { content, reasoning, finishReason }: ChatReply,
  { disableThinking, ...wanted }: { disableThinking?: boolean | undefined } & WantsWholeReply,
): string {
  const isCutOff = finishReason === 'length' || finishReason === 'max_tokens';
  if (isCutOff && (isCutFailure(wanted) || !content.trim())) {
    throw new ModelError('Model output was truncated', 'OUTPUT_TRUNCATED');
  }
  // Some builds put the answer among the thoughts when thinking is switched off.
  return (content || (disableThinking === false ? '' : reasoning)).trim();
}

/** Tells a prompt that is too long from other refusals, so that the server's raw words never reach a user. */
export function buildResponseError(status: number, body: string): Error {
  const { type, message, n_prompt_tokens, n_ctx } = Object(attempt(() => JSON.parse(body).error, null));
  const overflows =
    type === 'exceed_context_size_error' || /exceeds the available context size/i.test(message);
  if (status !== 400 || !overflows) return new Error(`llama-server returned status ${status}: ${body}`);
  const [neededTokens, maxContextTokens] = [n_prompt_tokens, n_ctx].map((count) => Number(count) || null);
  return new ModelError(
    neededTokens && maxContextTokens
      ? `The request needs ${neededTokens} tokens of context but the model is running with ${maxContextTokens}.`
      : 'The request is longer than the context this model is running with.',
    'CONTEXT_TOO_LARGE',
    { neededTokens, maxContextTokens },
  );
}
