import { createAbortError } from '../../../shared/async/abortError.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { askLocalServer, SilentServerError } from '../../core/processes/askLocalServer.ts';
import {
  buildResponseError,
  type ChatReply,
  createStreamCollector,
  parseReply,
  settleReply,
} from './chatReply.ts';

const PREFLIGHT_TIMEOUT_MS = 10_000;
const CHAT_TIMEOUT_MS = 300_000;

/** Where the server listens, and what it wants to see. */
export interface ServerAccess {
  port: number;
  key: string;
}

export interface Chat {
  messages: ReadonlyArray<{ role: 'system' | 'user'; content: string }>;
  temperature: number;
  maxTokens: number;
  /** Only `false` lets the model think. */
  disableThinking?: boolean | undefined;
  requireCompleteOutput?: boolean | undefined;
  tellCutOutput?: boolean | undefined;
  /** Makes the reply stream. */
  onDelta?: ((text: string) => void) | undefined;
  signal?: AbortSignal | undefined;
}

/** Left to itself, a model that can think may spend its whole allowance on that. */
const thinkingOf = ({ disableThinking }: Chat) =>
  disableThinking === false ? {} : { chat_template_kwargs: { enable_thinking: false } };

/** A measure only makes a decision more exact, so one that fails is an empty record and never the user's failure. */
async function measure(
  { port, key }: ServerAccess,
  path: string,
  body?: object,
): Promise<Record<string, unknown>> {
  try {
    const { status, text } = await askLocalServer(port, path, { key, body, silenceMs: PREFLIGHT_TIMEOUT_MS });
    return status === 200 ? Object(JSON.parse(text)) : {};
  } catch {
    return {};
  }
}

export async function askContextSize(server: ServerAccess): Promise<number | null> {
  const { n_ctx } = Object((await measure(server, '/props')).default_generation_settings);
  return Number.isFinite(n_ctx) && n_ctx > 0 ? n_ctx : null;
}

/** Of the prompt as it will be sent, with the model's template around it. */
export async function askPromptTokens(server: ServerAccess, chat: Chat): Promise<number | null> {
  const { prompt } = await measure(server, '/apply-template', {
    messages: chat.messages,
    ...thinkingOf(chat),
  });
  if (typeof prompt !== 'string') return null;
  const { tokens } = await measure(server, '/tokenize', { content: prompt });
  return Array.isArray(tokens) ? tokens.length : null;
}

/** Stands where the text of a prompt begins. */
const TEXT_MARK = '@@TEXT@@';

/**
 * Has the server read a prompt up to where its text begins. The next prompt that begins so goes on from there, also with
 * models whose memory cannot be cut back: for those the server only keeps its state at the end of a prompt.
 */
export async function readAhead(server: ServerAccess, chat: Chat): Promise<void> {
  const messages = chat.messages.map((message) =>
    message.role === 'user' ? { ...message, content: message.content + TEXT_MARK } : message,
  );
  const { prompt } = await measure(server, '/apply-template', { messages, ...thinkingOf(chat) });
  const [begin] = typeof prompt === 'string' ? prompt.split(TEXT_MARK) : [];
  if (!begin) return;
  const body = { prompt: begin, n_predict: 0 };
  await askLocalServer(server.port, '/completion', { key: server.key, body, silenceMs: CHAT_TIMEOUT_MS });
}

function parseWholeReply(text: string): ChatReply {
  try {
    return parseReply(text);
  } catch (failure) {
    throw new Error(`Failed to parse llama-server response: ${messageOf(failure)}`);
  }
}

export async function askCompletion({ port, key }: ServerAccess, chat: Chat): Promise<string> {
  const { messages, temperature, maxTokens, onDelta, signal } = chat;
  const stream = onDelta && createStreamCollector(onDelta);
  const { status, text } = await askLocalServer(port, '/v1/chat/completions', {
    key,
    body: { messages, temperature, max_tokens: maxTokens, stream: !!stream, ...thinkingOf(chat) },
    silenceMs: CHAT_TIMEOUT_MS,
    signal,
    onText: stream?.add,
  }).catch((failure) => {
    if (signal?.aborted) throw createAbortError('The operation was aborted.');
    if (failure instanceof SilentServerError) throw new Error('llama-server request timed out');
    throw new Error(`llama-server request failed: ${messageOf(failure)}`);
  });
  if (status !== 200) throw buildResponseError(status, text);
  return settleReply(stream ? stream.finish() : parseWholeReply(text), chat);
}
