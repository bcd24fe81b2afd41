import type { LanguageModel, Tool, ToolSet } from 'ai';
import { fieldsOf, parseJson } from '../../../shared/looseJson.ts';
import { ORVANE_CLOUD_SELECTION, orvaneCloudHeaders } from '../../../shared/reasoning/orvaneCloud.ts';
import { openCodeSessionHeaders, type ProviderAccess } from '../providers/access.ts';
import { geminiGeneration } from '../providers/gemini.ts';
import type { ChatRequest } from './chatRecords.ts';

/** One provider's model as the client kit takes it. */
interface ProviderModel {
  model: LanguageModel;
  /** The provider's own search of the web. */
  webSearch?: ToolSet;
  providerOptions?: Record<
    string,
    Record<string, string | boolean | Record<string, string | number | boolean>>
  >;
}

interface Connection {
  baseURL: string;
  apiKey: string;
  fetch: typeof fetch;
}

type Connect = (connection: Connection, request: ChatRequest) => Promise<ProviderModel>;

/** What the chat says, and what its tools read, is not to stay with Google, whose kit has no word for that. */
const withoutStorage =
  (send: typeof fetch): typeof fetch =>
  (address, request) =>
    send(address, {
      ...request,
      body: JSON.stringify({ ...fieldsOf(parseJson(String(request?.body))), store: false }),
    });

/** Each kit is loaded by the first chat that needs it. */
const KITS: Readonly<Record<string, Connect>> = {
  async openai(connection, { model }) {
    const openai = (await import('@ai-sdk/openai')).createOpenAI(connection);
    return {
      model: openai(model),
      webSearch: { web_search: openai.tools.webSearch({}) as Tool },
      providerOptions: { openai: { store: false } },
    };
  },
  async anthropic(connection, { model }) {
    const anthropic = (await import('@ai-sdk/anthropic')).createAnthropic(connection);
    const webSearch = { web_search: anthropic.tools.webSearch_20250305({ maxUses: 5 }) };
    return { model: anthropic(model), webSearch };
  },
  async gemini(connection, request) {
    const { createGoogleGenerativeAI } = await import('@ai-sdk/google');
    const google = createGoogleGenerativeAI({ ...connection, fetch: withoutStorage(connection.fetch) });
    const { thinkingConfig } = geminiGeneration(request.model, request.config);
    return {
      model: google(request.model),
      webSearch: { google_search: google.tools.googleSearch({}) as Tool },
      ...(thinkingConfig && { providerOptions: { google: { thinkingConfig } } }),
    };
  },
  async groq(connection, { model }) {
    return { model: (await import('@ai-sdk/groq')).createGroq(connection)(model) };
  },
};

const compatible: Connect = async ({ baseURL, ...connection }, { provider, model }) => {
  const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
  const isOrvane = provider === ORVANE_CLOUD_SELECTION.provider;
  // The kit appends its path to the text, which would put it behind a gateway's query.
  const { origin, pathname, searchParams } = new URL(baseURL);
  const server = createOpenAICompatible({
    ...connection,
    name: provider,
    baseURL: origin + pathname,
    queryParams: Object.fromEntries(searchParams),
    headers: isOrvane ? orvaneCloudHeaders({ purpose: 'chat' }) : openCodeSessionHeaders(baseURL),
  });
  return { model: server.chatModel(isOrvane ? ORVANE_CLOUD_SELECTION.model : model) };
};

export const createProviderModel = (
  request: ChatRequest,
  { baseUrl, apiKey }: ProviderAccess,
  send: typeof fetch,
): Promise<ProviderModel> =>
  (KITS[request.provider] ?? compatible)({ baseURL: baseUrl, apiKey, fetch: send }, request);
