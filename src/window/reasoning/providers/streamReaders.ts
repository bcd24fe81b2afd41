import { type Fields, fieldsOf, recordsOf, textOf } from '../../../shared/looseJson.ts';
import { brokenOffError, contentText, errorMessageOf } from '../../../shared/reasoning/replyErrors.ts';
import { createSseParser, parseSsePayloads } from '../../../shared/reasoning/serverSentEvents.ts';
import type { ThinkTagFilter } from '../../../shared/reasoning/stripThinking.ts';
import type { OnChunk } from './adapter.ts';

/** What a stream has said about its reply so far, beside the text. */
export interface StreamState {
  done: boolean;
  finishReason: string | null;
  refusal: string;
}

/** Answers the text that one event of a reply format shows, and notes the rest. It throws for an error event. */
export type StreamReader = (payload: Fields, state: StreamState) => string;

export const readChatCompletions: StreamReader = ({ error, choices }, state) => {
  if (error) throw new Error(errorMessageOf(error, 'Stream failed'));
  const [{ delta, message, finish_reason } = {}] = recordsOf(choices);
  state.finishReason = textOf(finish_reason) || state.finishReason;
  return contentText(fieldsOf(delta).content) || contentText(fieldsOf(message).content);
};

export const readResponses: StreamReader = (payload, state) => {
  const { type, delta, response, error } = payload;
  if (type === 'response.output_text.delta') return textOf(delta);
  if (type === 'error') throw new Error(errorMessageOf(error ?? payload, 'OpenAI stream failed'));
  if (type === 'response.failed')
    throw new Error(errorMessageOf(fieldsOf(response).error, 'OpenAI response failed'));
  if (type === 'response.refusal.delta') state.refusal += textOf(delta);
  if (type === 'response.completed') Object.assign(state, { done: true, finishReason: 'stop' });
  if (type === 'response.incomplete') Object.assign(state, { done: true, finishReason: 'length' });
  return '';
};

export const readAnthropic: StreamReader = ({ type, content_block, delta, error }, state) => {
  if (type === 'error') {
    const errorType = textOf(fieldsOf(error).type) || null;
    const message = `Anthropic API error${errorType ? ` (${errorType})` : ''}: ${errorMessageOf(error, 'Stream failed')}`;
    throw Object.assign(new Error(message), { errorType });
  }
  const part = fieldsOf(content_block ?? delta);
  if (type === 'message_delta') state.finishReason = textOf(part.stop_reason) || state.finishReason;
  if (type === 'message_stop') state.done = true;
  return part.type === 'text' || part.type === 'text_delta' ? textOf(part.text) : '';
};

/** A whole reply has the same shape as one event. */
export const readGemini: StreamReader = ({ error, candidates, promptFeedback }, state) => {
  if (error) throw new Error(errorMessageOf(error, 'Gemini stream failed'));
  const [candidate] = recordsOf(candidates);
  const reason = textOf(candidate ? candidate.finishReason : fieldsOf(promptFeedback).blockReason);
  if (reason) Object.assign(state, { done: true, finishReason: reason });
  return recordsOf(fieldsOf(candidate?.content).parts)
    .map(({ thought, text }) => (thought ? '' : textOf(text)))
    .join('');
};

export const newStreamState = (): StreamState => ({ done: false, finishReason: null, refusal: '' });

async function* eventsOf(response: Response, signal: AbortSignal) {
  if (!response.body) throw new Error('No response body');
  const body = response.body.getReader();
  const decoder = new TextDecoder();
  const parser = createSseParser();
  try {
    for (;;) {
      const { done, value } = await body.read();
      signal.throwIfAborted();
      yield* parser.push(decoder.decode(value, { stream: !done }));
      if (done) return yield* parser.flush();
    }
  } finally {
    body.cancel().catch(() => undefined);
  }
}

/**
 * The pieces of a reply as they come. What follows the stream's last word is not waited for; a stream that ends without
 * one has lost its model or its line, and gives half an answer.
 */
export async function* piecesOf(
  response: Response,
  reader: StreamReader,
  signal: AbortSignal,
  state: StreamState,
): AsyncGenerator<string> {
  for await (const { event, data } of eventsOf(response, signal)) {
    if (data.trim() === '[DONE]') return;
    for (const payload of parseSsePayloads(data)) {
      const piece = reader({ type: event, ...fieldsOf(payload) }, state);
      if (piece) yield piece;
    }
    if (state.done) return;
  }
  if (state.finishReason === null) throw brokenOffError();
}

/** Hands every piece on that the filter lets through, and answers them all together. */
export async function pump(
  pieces: AsyncIterable<string>,
  onChunk: OnChunk,
  filter?: ThinkTagFilter,
): Promise<string> {
  let text = '';
  function show(piece: string): void {
    text += piece;
    if (piece) onChunk(piece);
  }
  for await (const piece of pieces) show(filter ? filter(piece) : piece);
  if (filter) show(filter.finish());
  return text;
}
