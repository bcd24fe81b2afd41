// Replies in OpenAI's two formats, whole or streamed, from whichever server speaks them.
import { type Fields, fieldsOf, recordsOf, textOf } from '../../../shared/looseJson.ts';
import {
  contentText,
  emptyReplyError,
  isCutFailure,
  isTruncatedFinish,
  truncatedOutputError,
} from '../../../shared/reasoning/replyErrors.ts';
import { thinkingFilterFor } from '../../../shared/reasoning/stripThinking.ts';
import type { InferenceRequest, OnChunk } from './adapter.ts';
import { isJsonResponse } from './exchange.ts';
import { newStreamState, piecesOf, pump, type StreamReader } from './streamReaders.ts';

/**
 * The common form into which both formats are brought, so that finishOpenAiReply need not know
 * which one was spoken.
 */
interface OpenAiReply {
  /** Without thinking, where the request wants none. */
  text: string;
  refusal: string;
  /** The limit on its length cut it off. */
  incomplete: boolean;
}

/**
 * A whole reply carries a message, a streamed one a delta, and the older completions format a bare
 * text.
 */
const choiceText = ({ message, delta, text }: Fields) =>
  contentText(fieldsOf(message ?? delta).content) || textOf(text);

/**
 * The fields of both formats are read side by side, so the caller need not say which interface
 * answered.
 */
export function parseOpenAiReply(json: unknown, { config }: InferenceRequest): OpenAiReply {
  const { status, incomplete_details, output, output_text, choices } = fieldsOf(json);
  const parts = recordsOf(output).flatMap(({ type, content }) =>
    type === 'message' ? recordsOf(content) : [],
  );
  // The first text that is not blank wins, so an answer given both as a part and as output_text is
  // not doubled.
  const texts = [
    ...parts.map(({ type, text }) => (type === 'output_text' ? textOf(text) : '')),
    textOf(output_text),
    ...recordsOf(choices).map(choiceText),
  ];
  // The filter keeps state between calls; finish releases what it still holds back, so it must
  // come last.
  const filter = thinkingFilterFor(config);
  return {
    text: filter(texts.find((text) => text.trim()) ?? '') + filter.finish(),
    refusal: textOf(parts.find(({ type }) => type === 'refusal')?.refusal),
    incomplete:
      status === 'incomplete' ||
      Boolean(incomplete_details) ||
      recordsOf(choices).some(({ finish_reason }) => isTruncatedFinish(finish_reason)),
  };
}

/** `emptyKeepsText`: an empty answer to a plain clean-up leaves the dictation as it was spoken. */
export function finishOpenAiReply(
  { text, refusal, incomplete }: OpenAiReply,
  request: InferenceRequest,
  { label, emptyKeepsText }: { label: string; emptyKeepsText?: boolean },
): string {
  // The order decides: a cut answer fails before its text can be returned, where the configuration
  // counts a cut as failure. Text wins over a refusal, and only a reply with neither reaches the
  // handling of empty answers.
  if (incomplete && isCutFailure(request.config)) throw truncatedOutputError();
  if (text.trim()) return text.trim();
  if (refusal) throw new Error(`Model declined the request: ${refusal}`);
  request.context.log(`${label.toUpperCase()}_EMPTY_RESPONSE`, { model: request.model, incomplete });
  const failure = emptyReplyError(label, request.config, incomplete);
  if (!failure && emptyKeepsText) return request.text;
  throw failure ?? new Error(`${label} returned empty response`);
}

export async function readOpenAiStream(
  { response, reader }: { response: Response; reader: StreamReader },
  request: InferenceRequest,
  signal: AbortSignal,
  onChunk: OnChunk,
): Promise<OpenAiReply> {
  // Some servers answer a request for a stream with one JSON reply. It is shown as a single
  // trimmed piece: ' All at once ' arrives as 'All at once'.
  if (isJsonResponse(response)) {
    const reply = parseOpenAiReply(await response.json(), request);
    if (reply.text.trim()) onChunk(reply.text.trim());
    return reply;
  }
  const state = newStreamState();
  const pieces = piecesOf(response, reader, signal, state);
  const text = await pump(pieces, onChunk, thinkingFilterFor(request.config));
  // The state is complete only after pump has drained the pieces. readResponses writes 'length'
  // for an incomplete response, so both formats meet in one test.
  return { text, refusal: state.refusal, incomplete: isTruncatedFinish(state.finishReason) };
}
