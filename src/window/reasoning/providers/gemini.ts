/*
 * Sends one inference request to Gemini, whole or streamed, and answers the trimmed text. Both
 * ways begin in opener, which settles address, key and body once and answers a function that does
 * the sending. Both read with readGemini, which notes the finish reason in a state made for that
 * call. finish then judges text and state together, so it must run after the reading has ended.
 */
import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import { fieldsOf } from '../../../shared/looseJson.ts';
import { emptyOutputError, truncatedOutputError } from '../../../shared/reasoning/replyErrors.ts';
import { resolveByokAccess } from './access.ts';
import type { InferenceRequest, ProviderAdapter } from './adapter.ts';
import { temperatureOf } from './chatParameters.ts';
import { expectSuccess, type Open, postJson, requestJson, requestStream } from './exchange.ts';
import { newStreamState, piecesOf, pump, readGemini, type StreamState } from './streamReaders.ts';

/**
 * The newer models take a level of thinking, the 2.5 models a budget. The two Pro entries override
 * the shared value with 'low' and 128.
 */
const MINIMAL = { thinkingLevel: 'minimal', includeThoughts: false };
const NO_BUDGET = { thinkingBudget: 0, includeThoughts: false };

/** The least thinking that each model accepts; it refuses less. */
const GEMINI_THINKING_CONFIGS: Readonly<Record<string, Record<string, string | number | boolean>>> = {
  'gemini-3.5-flash': MINIMAL,
  'gemini-3.5-flash-lite': MINIMAL,
  'gemini-3.1-flash-lite': MINIMAL,
  'gemini-3-flash-preview': MINIMAL,
  'gemini-3.1-pro-preview': { ...MINIMAL, thinkingLevel: 'low' },
  'gemini-2.5-flash': NO_BUDGET,
  'gemini-2.5-flash-lite': NO_BUDGET,
  'gemini-2.5-pro': { ...NO_BUDGET, thinkingBudget: 128 },
};

/** For whole replies, streams and chats alike. */
export const geminiGeneration = (model: string, config: ReasoningConfig) => ({
  // The third generation repeats itself below its own default.
  temperature: /^gemini-3[-.]/.test(model) ? (config.temperature ?? 1) : temperatureOf(config),
  ...(config.disableThinking && { thinkingConfig: GEMINI_THINKING_CONFIGS[model] }),
});

function bodyOf({ model, systemPrompt, userText, config }: InferenceRequest): object {
  const { screenContext: picture } = config;
  // The open models of the same service take no system instruction.
  const isGemini = model.startsWith('gemini-');
  // An open model gets the system prompt in front of the user's text with a blank line between:
  // 'Look.' and 'what is this' become one text part. A picture follows as a part of its own.
  const parts = [
    { text: isGemini ? userText : `${systemPrompt}\n\n${userText}` },
    ...(picture ? [{ inlineData: { mimeType: picture.mediaType, data: picture.data } }] : []),
  ];
  return {
    // The provider would keep the text and its picture otherwise.
    store: false,
    ...(isGemini && { systemInstruction: { parts: [{ text: systemPrompt }] } }),
    contents: [{ parts }],
    generationConfig: geminiGeneration(model, config),
  };
}

async function opener(request: InferenceRequest, method: string): Promise<Open> {
  const { model, config, context } = request;
  const { baseUrl, apiKey } = await resolveByokAccess('gemini', config, context);
  const url = `${baseUrl}/models/${encodeURIComponent(model)}:${method}`;
  const post = { url, headers: { 'x-goog-api-key': apiKey }, body: bodyOf(request) };
  return async (signal) => expectSuccess(await postJson(context, post, signal), 'Gemini', context);
}

/**
 * Any reason but STOP fails, even when text has arrived. A blocked prompt ends here too, because
 * readGemini stores its blockReason as the finish reason. The length limit is tested first to get
 * its own error.
 */
function finish(text: string, { finishReason }: StreamState): string {
  if (finishReason === 'MAX_TOKENS') throw truncatedOutputError();
  if (finishReason !== 'STOP') {
    throw new Error(`Gemini returned incomplete output (${finishReason ?? 'missing finish reason'})`);
  }
  if (!text.trim()) throw emptyOutputError('Gemini returned empty response');
  return text.trim();
}

export const geminiAdapter: ProviderAdapter = {
  async call(request) {
    const json = await requestJson(request, await opener(request, 'generateContent'));
    const state = newStreamState();
    // The arguments are evaluated first, so readGemini has filled the state before finish looks at
    // it.
    return finish(readGemini(fieldsOf(json), state), state);
  },
  async stream(request, onChunk) {
    // The query asks for server-sent events, the form that piecesOf parses.
    const open = await opener(request, 'streamGenerateContent?alt=sse');
    const state = newStreamState();
    const text = await requestStream(request, open, (response, signal) =>
      pump(piecesOf(response, readGemini, signal, state), onChunk),
    );
    return finish(text, state);
  },
};
