import { buildApiUrl } from '../../../shared/config/apiEndpoints.ts';
import { fieldsOf, listOf } from '../../../shared/looseJson.ts';
import {
  mapOrvaneCloudError,
  ORVANE_CLOUD_SELECTION,
  orvaneCloudHeaders,
} from '../../../shared/reasoning/orvaneCloud.ts';
import {
  headersOf,
  type ProviderAccess,
  resolveByokAccess,
  resolveLanAccess,
  resolveOrvaneAccess,
} from './access.ts';
import type { InferenceRequest, ProviderAdapter } from './adapter.ts';
import { chatCompletionsParams, sendWithParamFallback } from './chatParameters.ts';
import { expectSuccess, type Open, requestJson, requestStream } from './exchange.ts';
import { finishOpenAiReply, parseOpenAiReply, readOpenAiStream } from './openAiReply.ts';
import { readChatCompletions } from './streamReaders.ts';

interface ChatServer {
  /** Names it in errors. */
  label: string;
  emptyKeepsText?: boolean;
  reach(request: InferenceRequest): Promise<ProviderAccess & { headers?: object; model?: string }>;
}

async function opener(server: ChatServer, request: InferenceRequest, extra?: object): Promise<Open> {
  const { provider, systemPrompt, userText, config, context } = request;
  const { model = request.model, headers, ...access } = await server.reach(request);
  const messages = [
    { role: 'system', content: systemPrompt },
    { role: 'user', content: userText },
  ];
  const post = {
    url: buildApiUrl(access.baseUrl, '/chat/completions'),
    headers: { ...headersOf(access), ...headers },
    body: {
      ...chatCompletionsParams({ provider, model, baseUrl: access.baseUrl }, config),
      messages,
      ...extra,
    },
  };
  context.log(`${server.label.toUpperCase()}_REQUEST`, {
    endpoint: post.url,
    model,
    hasKey: access.apiKey !== '',
  });
  return async (signal) =>
    expectSuccess(await sendWithParamFallback(context, post, signal), server.label, context);
}

/** For a server that speaks chat completions and takes no pictures. */
const chatCompletionsAdapter = (server: ChatServer): ProviderAdapter => ({
  async call(request) {
    const json = await requestJson(request, await opener(server, request));
    if (listOf(fieldsOf(json).choices).length === 0) {
      throw new Error(`Invalid response structure from ${server.label} API`);
    }
    return finishOpenAiReply(parseOpenAiReply(json, request), request, server);
  },
  async stream(request, onChunk) {
    const open = await opener(server, request, { stream: true });
    const reply = await requestStream(request, open, (response, signal) =>
      readOpenAiStream({ response, reader: readChatCompletions }, request, signal, onChunk),
    );
    return finishOpenAiReply(reply, request, server);
  },
});

export const groqAdapter = chatCompletionsAdapter({
  label: 'Groq',
  reach: ({ config, context }) => resolveByokAccess('groq', config, context),
});

export const cortiAdapter = chatCompletionsAdapter({
  label: 'Corti',
  reach: ({ config, context }) => resolveByokAccess('corti', config, context),
});

/** The service attests the enclave and seals the request. */
export const tinfoilAdapter = chatCompletionsAdapter({
  label: 'Tinfoil',
  emptyKeepsText: true,
  reach: ({ config, context }) => resolveByokAccess('tinfoil', config, context),
});

export const lanAdapter = chatCompletionsAdapter({
  label: 'LAN',
  reach: async ({ model, config, context }) => ({
    ...resolveLanAccess(config, context),
    model: model || 'default',
  }),
});

const orvane = chatCompletionsAdapter({
  label: 'Orvane',
  async reach({ config, context }) {
    const access = await resolveOrvaneAccess(context);
    if (config.inferenceScope !== 'noteFormatting' || !config.orvane?.note) {
      throw new Error('Orvane Cloud only writes summaries and titles for a note');
    }
    return { ...access, headers: orvaneCloudHeaders(config.orvane), model: ORVANE_CLOUD_SELECTION.model };
  },
});

const explain = (failure: unknown) => Promise.reject(mapOrvaneCloudError(failure));

export const orvaneAdapter: ProviderAdapter = {
  call: (request) => orvane.call(request).catch(explain),
  stream: (request, onChunk) => orvane.stream(request, onChunk).catch(explain),
};
