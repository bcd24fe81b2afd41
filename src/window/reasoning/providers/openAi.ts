/*
 * Serves three kinds of provider through the Responses interface, chat completions, or one after
 * the other. plan settles access and the order of interfaces for a request, and answers a walk
 * that tries them in turn. A whole reply repeats that walk on passing faults; a stream uses it
 * only to open the connection. What a server's answers teach about its interfaces goes into the
 * preferences, which the adapter's requests share. Both ways end in finishOpenAiReply.
 */
import { isAbortError } from '../../../shared/async/abortError.ts';
import { LLM_REQUEST_TIMEOUT_CODE } from '../../../shared/async/apiRetryStrategy.ts';
import { buildApiUrl } from '../../../shared/config/apiEndpoints.ts';
import { fieldsOf } from '../../../shared/looseJson.ts';
import { OUT_OF_CREDIT_CODE } from '../../../shared/outOfCredit.ts';
import { headersOf, resolveByokAccess } from './access.ts';
import type { InferenceRequest, ProviderAdapter } from './adapter.ts';
import {
  chatCompletionsParams,
  outputLimitOf,
  resolveEndpointFamily,
  sendWithParamFallback,
  temperatureOf,
  wordingOf,
} from './chatParameters.ts';
import type { EndpointPreferences, EndpointType } from './endpointPreferences.ts';
import {
  expectSuccess,
  isRetryable,
  jsonWithinDeadline,
  type Open,
  requestStream,
  retryUnlessAborted,
} from './exchange.ts';
import { finishOpenAiReply, parseOpenAiReply, readOpenAiStream } from './openAiReply.ts';
import { readChatCompletions, readResponses } from './streamReaders.ts';

/**
 * The label stands in errors and log entries for OpenRouter and custom servers as well.
 */
const OPENAI = { label: 'OpenAI', emptyKeepsText: true };
/** The server's other interface would fail alike. */
const SAME_ELSEWHERE: ReadonlySet<unknown> = new Set([LLM_REQUEST_TIMEOUT_CODE, OUT_OF_CREDIT_CODE]);
/**
 * The paths and the readers share their keys, so the interface that serves also picks the reader
 * for its events.
 */
const PATHS = { responses: '/responses', chat: '/chat/completions' };
const READERS = { responses: readResponses, chat: readChatCompletions };

/**
 * Without a picture the content stays a plain string. With one it becomes a list of parts, and the
 * formats differ: Responses takes the data URL itself, chat completions an object around it.
 */
function messagesOf(
  { systemPrompt, userText: text, config: { screenContext } }: InferenceRequest,
  type: EndpointType,
) {
  const url = screenContext && `data:${screenContext.mediaType};base64,${screenContext.data}`;
  const withPicture = {
    responses: [
      { type: 'input_text', text },
      { type: 'input_image', image_url: url },
    ],
    chat: [
      { type: 'text', text },
      { type: 'image_url', image_url: { url } },
    ],
  };
  return [
    { role: 'system', content: systemPrompt },
    { role: 'user', content: url ? withPicture[type] : text },
  ];
}

function bodyOf(request: InferenceRequest, baseUrl: string, type: EndpointType): object {
  const { provider, model, config } = request;
  const target = { provider, model, baseUrl };
  const messages = messagesOf(request, type);
  // OpenAI may keep what it is sent otherwise. Other servers need not know the word.
  const store = provider === 'openai' || type === 'responses' ? { store: false } : {};
  // The chat parameters come first, so store and messages would win over fields of the same name.
  if (type === 'chat') return { ...chatCompletionsParams(target, config), ...store, messages };
  return {
    model,
    input: messages,
    ...store,
    max_output_tokens: outputLimitOf(target, config),
    ...(wordingOf(target).supportsTemperature && { temperature: temperatureOf(config) }),
  };
}

/** OpenAI itself, OpenRouter, or an address of the user's: through the Responses interface where there is one. */
export function createOpenAiAdapter(
  provider: 'openai' | 'openrouter' | 'custom',
  preferences: EndpointPreferences,
): ProviderAdapter {
  /** Answers an attempt, which walks over the server's interfaces until one of them serves. */
  async function plan(request: InferenceRequest, extra?: object) {
    const { config, context } = request;
    const access = await resolveByokAccess(provider, config, context);
    const { baseUrl } = access;
    // For OpenRouter and recognised endpoint families chat completions is the sole candidate, and
    // the preferences are not consulted.
    const speaksChatOnly = provider === 'openrouter' || resolveEndpointFamily(baseUrl);
    const candidates: EndpointType[] = speaksChatOnly ? ['chat'] : await preferences.candidates(baseUrl);
    const headers = headersOf(access);
    context.log('OPENAI_ENDPOINTS', { baseUrl, candidates });

    const open =
      (type: EndpointType): Open =>
      async (signal) => {
        // The lesson is noted before expectSuccess turns a refusal into an error. A 404 or 405
        // from /responses marks the server as chat only, before chat has been tried; a 500 teaches
        // nothing.
        const url = buildApiUrl(baseUrl, PATHS[type]);
        // The extra fields come last, so a stream's flag reaches whichever interface is tried.
        const body = { ...bodyOf(request, baseUrl, type), ...extra };
        const response = await sendWithParamFallback(context, { url, headers, body }, signal);
        if (response.ok) preferences.remember(baseUrl, type);
        else if (type === 'responses' && [404, 405].includes(response.status))
          preferences.remember(baseUrl, 'chat');
        return expectSuccess(response, OPENAI.label, context);
      };

    // The candidates were fixed by plan, so a repeated walk starts again at the first one. With
    // failures 500 and then 400, the walk throws the 500, which lets the caller try again.
    return async <Answer>(ask: (open: Open, type: EndpointType) => Promise<Answer>): Promise<Answer> => {
      const failures: unknown[] = [];
      for (const type of candidates) {
        try {
          return await ask(open(type), type);
        } catch (failure) {
          // A cancellation, a timeout or an empty account ends the walk at once.
          if (isAbortError(failure) || SAME_ELSEWHERE.has(fieldsOf(failure).code)) throw failure;
          context.log('OPENAI_ENDPOINT_FALLBACK', { type, status: fieldsOf(failure).status });
          failures.push(failure);
        }
      }
      // A model that only the first interface serves is refused by the second, which must not hide a passing fault.
      throw failures.findLast(isRetryable) ?? failures.at(-1);
    };
  }

  return {
    async call(request) {
      const walk = await plan(request);
      // The retry surrounds the whole walk, while access is resolved once, outside it.
      const json = await retryUnlessAborted(request, request.signal, () =>
        walk((open) => jsonWithinDeadline(request, open)),
      );
      return finishOpenAiReply(parseOpenAiReply(json, request), request, OPENAI);
    },
    async stream(request, onChunk) {
      const walk = await plan(request, { stream: true });
      // Response and reader travel together because only the walk knows which interface answered.
      // A failure while reading comes after the walk and tries no other interface.
      const reply = await requestStream(
        request,
        (signal) => walk(async (open, type) => ({ response: await open(signal), reader: READERS[type] })),
        (opened, signal) => readOpenAiStream(opened, request, signal, onChunk),
      );
      return finishOpenAiReply(reply, request, OPENAI);
    },
  };
}
