/*
 * Plays every server that speaks the chat completions format, telling them apart by host name
 * alone. The schema checks only the basic shape; `faultOf` then decides which parameters the host
 * and model accept. A request that passes is reduced to a `ModelQuestion`, and the reply from
 * `world.reply` is put into one envelope that serves both the whole answer and the streamed
 * chunks.
 */
import { z } from 'zod';
import {
  base64Of,
  complain,
  goneModel,
  isOpenAiReasoner,
  strictly,
  tokensOf,
  unlessItDies,
} from './chatFormat.ts';
import { eventStream, type ModelQuestion, type Route } from './routes.ts';

const part = z.strictObject({
  type: z.enum(['text', 'image_url']),
  text: z.string().optional(),
  image_url: z.strictObject({ url: z.string() }).optional(),
});
/**
 * `content` may be null, as in an assistant's message that only calls a tool, but the key itself
 * must be there.
 */
const message = z.looseObject({
  role: z.enum(['system', 'user', 'assistant', 'tool']),
  content: z.union([z.string(), z.array(part)]).nullable(),
});
/**
 * Loose on purpose of the later check: unknown parameters must survive parsing so that `faultOf`
 * can name them.
 */
const body = z.looseObject({
  model: z.string().min(1),
  messages: z.array(message).min(1),
  stream: z.boolean().optional(),
  max_tokens: z.int().positive().optional(),
  temperature: z.number().min(0).max(2).optional(),
});
type Body = z.infer<typeof body>;

/**
 * Checked only for hosts listed in the table below. Being named here does not help a parameter
 * that the model itself refuses.
 */
const EVERYWHERE = ['model', 'messages', 'stream', 'stream_options', 'temperature', 'tools', 'tool_choice'];
/** Any other server takes whatever it is sent. */
const FURTHER_PARAMETERS: Readonly<Record<string, string[]>> = {
  'api.openai.com': ['max_tokens', 'max_completion_tokens', 'reasoning_effort', 'store'],
  'api.groq.com': ['max_tokens', 'reasoning_effort'],
  'api.mistral.ai': ['max_tokens', 'reasoning_effort'],
  'openrouter.ai': ['max_tokens', 'max_completion_tokens', 'reasoning', 'reasoning_effort'],
  'ai.eu.corti.app': ['max_tokens'],
};

function faultOf(given: Body, host: string): string | undefined {
  // Undefined for a host outside the table, which switches off the check for unknown names.
  const further = FURTHER_PARAMETERS[host];
  const refused =
    host === 'api.openai.com' && isOpenAiReasoner(given.model) ? ['temperature', 'max_tokens'] : [];
  // The model's own refusals come first: `max_tokens` is on the list of api.openai.com, yet with
  // `gpt-5.5` it is reported as unsupported.
  const unknown = Object.keys(given).find(
    (name) => refused.includes(name) || (further && ![...EVERYWHERE, ...further].includes(name)),
  );
  if (unknown) return `Unsupported parameter: ${unknown}`;
  // `Object()` lets a bare value such as `true` be asked for its effort without throwing; it has
  // none and is refused. The string `none` counts as an effort.
  if (host === 'openrouter.ai' && given.reasoning && !Object(given.reasoning).effort)
    return 'reasoning needs an effort';
  // Holds on every host, since it goes by the model's name.
  return given.model.includes('gpt-oss') && given.reasoning_effort === 'none'
    ? 'reasoning_effort must be low, medium or high'
    : undefined;
}

function questionOf({ messages }: Body): ModelQuestion {
  const said = (role: string) =>
    messages
      .filter((entry) => entry.role === role)
      .map(({ content }): z.infer<typeof part>[] =>
        Array.isArray(content) ? content : [{ type: 'text', text: content ?? '' }],
      );
  // Takes parts by position: in the last user message the text must come first and the picture
  // second. The empty defaults cover a conversation without any user message.
  const [[first] = [], [text, picture] = []] = [said('user')[0], said('user').at(-1)];
  return {
    system: said('system')[0]?.[0]?.text ?? '',
    user: text?.text ?? '',
    first: first?.text ?? '',
    picture: base64Of(picture?.image_url?.url),
    toolResults: said('tool').map(([result]) => result?.text ?? ''),
  };
}

/**
 * The host pattern fits any name, so the path does the selecting. It allows for prefixes, as in
 * `/openai/v1/chat/completions` and `/api/v1/chat/completions`.
 */
export const chatCompletionsRoute: Route = {
  method: 'POST',
  host: /./,
  path: /^(\/openai|\/api)?\/v1(\/ai)?\/chat\/completions$/,
  answer: strictly(body, (given, { url }, world) => {
    const refusal = goneModel(world, url.hostname, given.model);
    if (refusal) return refusal;
    const fault = faultOf(given, url.hostname);
    if (fault) return complain(world, fault);
    const reply = world.reply(questionOf(given));
    const { text = '', cutOff, toolCall } = reply;
    const finish_reason = toolCall ? 'tool_calls' : cutOff ? 'length' : 'stop';
    // Stays undefined without a tool call, and JSON then leaves the key out of the message.
    // Arguments go out as a JSON string, not as an object.
    const tool_calls = toolCall && [
      {
        index: 0,
        id: `call_${given.messages.length}`,
        type: 'function',
        function: { name: toolCall.name, arguments: JSON.stringify(toolCall.input) },
      },
    ];
    // `object` names the kind of envelope, and `choice` carries either a full message or a delta.
    const answer = (object: string, choice: object) => ({
      id: 'chatcmpl-1',
      object,
      created: 1,
      model: given.model,
      system_fingerprint: null,
      choices: [{ index: 0, ...choice }],
    });
    if (!given.stream) {
      return Response.json(
        answer('chat.completion', {
          message: { role: 'assistant', content: text, tool_calls },
          finish_reason,
        }),
      );
    }
    // The role goes first and the tool call last, after the text in pieces of up to four
    // characters.
    const deltas = [
      { role: 'assistant' },
      ...tokensOf(text).map((content) => ({ content })),
      ...(tool_calls ? [{ tool_calls }] : []),
    ];
    // `finish_reason` is null on each chunk but the closing one, which has an empty delta.
    const chunk = (delta: object, finish_reason: string | null = null) =>
      answer('chat.completion.chunk', { delta, finish_reason });
    // A reply that breaks off loses both the finish reason and the `[DONE]` mark, so a client can
    // tell it from a complete one.
    return eventStream([
      ...deltas.map((delta) => chunk(delta)),
      ...unlessItDies<object | string>(reply, [chunk({}, finish_reason), '[DONE]']),
    ]);
  }),
};
