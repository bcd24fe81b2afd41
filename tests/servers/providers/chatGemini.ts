/*
 * Answers Gemini's two generating methods, whole and streamed, with model and method read from the
 * path, not the body. After the schema and the model's own limits are checked, storage is noted
 * and the conversation becomes a `ModelQuestion` for `world.reply`. The reply is laid out as one
 * ordered list of parts. The whole answer sends that list in a single candidate; the stream sends
 * one candidate for each part.
 */
import { z } from 'zod';
import { complain, noteStorage, strictly, tokensOf } from './chatFormat.ts';
import { eventStream, type ModelQuestion, type Route } from './routes.ts';

/**
 * Parts have no type field; which key is present tells their kind. An unknown key is refused.
 */
const part = z.strictObject({
  text: z.string().optional(),
  thought: z.boolean().optional(),
  thoughtSignature: z.string().optional(),
  inlineData: z.strictObject({ mimeType: z.string(), data: z.string() }).optional(),
  functionCall: z.looseObject({ name: z.string() }).optional(),
  toolCall: z.looseObject({ toolType: z.string(), id: z.string() }).optional(),
  toolResponse: z.looseObject({ toolType: z.string(), id: z.string() }).optional(),
  functionResponse: z.looseObject({ response: z.looseObject({ content: z.unknown() }) }).optional(),
});
/**
 * The role is optional because a system instruction uses the same shape without one.
 */
const content = z.strictObject({ role: z.enum(['user', 'model']).optional(), parts: z.array(part).min(1) });
/**
 * `generationConfig` must be sent even if empty, and a `thinkingConfig` must say whether to
 * include thoughts.
 */
const body = z.strictObject({
  contents: z.array(content).min(1),
  systemInstruction: content.optional(),
  generationConfig: z.strictObject({
    temperature: z.number().min(0).max(2).optional(),
    maxOutputTokens: z.int().positive().optional(),
    thinkingConfig: z
      .strictObject({
        thinkingLevel: z.string().optional(),
        thinkingBudget: z.int().optional(),
        includeThoughts: z.boolean(),
      })
      .optional(),
  }),
  store: z.boolean().optional(),
  tools: z.array(z.looseObject({})).optional(),
  toolConfig: z.looseObject({}).optional(),
});
type Body = z.infer<typeof body>;

/**
 * Serves twice: as the route's path and, in `answer`, to capture the model and the method.
 */
const ADDRESS = /^\/v1beta\/models\/([\w.-]+):(generateContent|streamGenerateContent)$/;

function faultOf({ systemInstruction, generationConfig: { thinkingConfig } }: Body, model: string) {
  // These models take neither a system instruction nor any thinking configuration.
  if (model.startsWith('gemma') && (systemInstruction || thinkingConfig)) return `Not enabled for ${model}`;
  const level = thinkingConfig?.thinkingLevel;
  // For `gemini-3` names only a pro model with `minimal` is refused; `gemini-3.5-flash` may have
  // it. Any other model is refused as soon as a level is given, so `gemini-2.5-flash` fails even
  // with `low`.
  const isRefused = model.startsWith('gemini-3') ? model.includes('pro') && level === 'minimal' : level;
  return isRefused ? `Thinking level ${level} is not supported for this model` : undefined;
}

function questionOf({ systemInstruction, contents }: Body): ModelQuestion {
  // Contents without a role count as the user's, since only those of the model are dropped.
  const parts = contents.filter(({ role }) => role !== 'model').flatMap((entry) => entry.parts);
  // Tool results are returned as JSON text, so a plain string keeps its quotes: `ok` becomes
  // `"ok"`.
  return {
    system: systemInstruction?.parts[0]?.text ?? '',
    user: parts.findLast(({ text }) => text)?.text ?? '',
    first: parts[0]?.text ?? '',
    picture: parts.find(({ inlineData }) => inlineData)?.inlineData?.data,
    toolResults: parts.flatMap(({ functionResponse }) =>
      functionResponse ? JSON.stringify(functionResponse.response.content) : [],
    ),
  };
}

/**
 * An undefined `finishReason` vanishes in JSON, which marks a candidate that is not the last.
 */
const candidate = (parts: object[], finishReason?: string) => ({
  candidates: [{ content: { role: 'model', parts }, finishReason }],
  usageMetadata: { promptTokenCount: 1, candidatesTokenCount: 1, totalTokenCount: 2 },
});

/**
 * Call and response share this id, which is what ties them together.
 */
const SEARCH = { toolType: 'GOOGLE_SEARCH_WEB', id: 'search_1' };
const SEARCH_PARTS = [
  { toolCall: { ...SEARCH, args: { queries: ['news'] } }, thoughtSignature: 'signed' },
  { toolResponse: { ...SEARCH, response: {} }, thoughtSignature: 'signed' },
];
/** They come last, after what the model does about them. */
const SOURCES = {
  candidates: [
    { groundingMetadata: { groundingChunks: [{ web: { uri: 'https://news.example.org', title: 'News' } }] } },
  ],
};

export const geminiRoute: Route = {
  method: 'POST',
  host: 'generativelanguage.googleapis.com',
  path: ADDRESS,
  answer: strictly(body, (given, { url }, world) => {
    const [, model = '', method] = ADDRESS.exec(url.pathname) ?? [];
    const fault = faultOf(given, model);
    if (fault) return complain(world, fault);
    // Comes after the refusals, so a faulty request leaves one complaint, not two.
    noteStorage(world, given.store);
    const { text, cutOff, breaksOff, toolCall, searched } = world.reply(questionOf(given));
    // A tool call does not change the reason here, unlike in the Anthropic and chat completions
    // formats.
    const finishReason = cutOff ? 'MAX_TOKENS' : 'STOP';
    // A thought always leads, so the list is never empty, and a client must skip it to find the
    // answer.
    const parts = [
      { text: 'Let me see.', thought: true },
      ...(searched === 'call' ? SEARCH_PARTS : []),
      ...tokensOf(text).map((token) => ({ text: token })),
      ...(toolCall
        ? [{ functionCall: { name: toolCall.name, args: toolCall.input }, thoughtSignature: 'signed' }]
        : []),
    ];
    if (method === 'generateContent') return Response.json(candidate(parts, finishReason));
    if (url.searchParams.get('alt') !== 'sse')
      return complain(world, 'Without alt=sse the stream is one JSON list');
    // The finish reason rides on the last part. A reply that breaks off sends all its parts but no
    // reason.
    const events: object[] = parts.map((piece, index) =>
      candidate([piece], index === parts.length - 1 && !breaksOff ? finishReason : undefined),
    );
    // The sources follow the event that already bore the finish reason, so a client that stops
    // reading there misses them.
    return eventStream(searched === 'sources' ? [...events, SOURCES] : events);
  }),
};
