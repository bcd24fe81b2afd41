/*
 * Answers requests in the Messages format from the reply the test has set in the world. A request
 * passes the strict body schema, then the checks for a gone model, a known version and a
 * temperature; each refusal also lands in `world.complaints`. Only then is the conversation boiled
 * down to a `ModelQuestion` for `world.reply`. What that returns is written as one JSON message or
 * as named events, both built on the same id, model and usage.
 */
import { z } from 'zod';
import { complain, goneModel, namedEvents, strictly, tokensOf, unlessItDies } from './chatFormat.ts';
import type { ModelQuestion, Route } from './routes.ts';

/**
 * Loose, so that the fields of tool blocks pass through, yet an empty text and a tool result that
 * is not a plain string are refused.
 */
const block = z.looseObject({
  type: z.enum(['text', 'image', 'thinking', 'tool_use', 'tool_result']),
  text: z.string().min(1).optional(),
  source: z.strictObject({ type: z.literal('base64'), media_type: z.string(), data: z.string() }).optional(),
  content: z.string().optional(),
});
const message = z.strictObject({
  role: z.enum(['user', 'assistant']),
  content: z.union([z.string().min(1), z.array(block).min(1)]),
});
/**
 * An unknown top-level key fails the whole request. `max_tokens` is required, and `system` must be
 * a list of blocks, not a string.
 */
const body = z.strictObject({
  model: z.string().startsWith('claude-'),
  max_tokens: z.int().positive(),
  messages: z.array(message).min(1),
  system: z.array(block).optional(),
  stream: z.boolean().optional(),
  temperature: z.number().min(0).max(1).optional(),
  tools: z.array(z.looseObject({ name: z.string() })).optional(),
  tool_choice: z.looseObject({ type: z.literal('auto') }).optional(),
});

function questionOf({ system, messages }: z.infer<typeof body>): ModelQuestion {
  // Tool results travel in user messages too, so this one list serves for texts, pictures and
  // results.
  const blocks = messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }): z.infer<typeof block>[] =>
      typeof content === 'string' ? [{ type: 'text', text: content }] : content,
    );
  // `user` is the last non-empty text of the whole conversation, while `first` reads only the very
  // first block and is empty if that is a picture.
  return {
    system: system?.[0]?.text ?? '',
    user: blocks.findLast(({ text }) => text)?.text ?? '',
    first: blocks[0]?.text ?? '',
    picture: blocks.find(({ source }) => source)?.source?.data,
    toolResults: blocks.flatMap(({ content }) => content ?? []),
  };
}

/**
 * Every block must be opened and closed under the same index, with its deltas between.
 */
const blockEvents = (index: number, content_block: object, deltas: object[]) => [
  { type: 'content_block_start', index, content_block },
  ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
  { type: 'content_block_stop', index },
];

/** Both are served; no model takes a temperature by the newer one. */
const VERSIONS = ['2023-06-01', '2026-10-21'];

export const anthropicRoute: Route = {
  method: 'POST',
  host: 'api.anthropic.com',
  path: '/v1/messages',
  answer: strictly(body, (given, { url, headers }, world) => {
    // Comes before the version check, so a gone model gives 404 even when the header is missing as
    // well.
    const refusal = goneModel(world, url.hostname, given.model);
    if (refusal) return refusal;
    const version = headers.get('anthropic-version') ?? '';
    if (!VERSIONS.includes(version)) return complain(world, 'anthropic-version is required');
    // With the older version, `claude-sonnet-4-6` may have a temperature but `claude-sonnet-5` may
    // not. The key's mere presence counts, whatever its value.
    const takesTemperature = version === VERSIONS[0] && !/^claude-[a-z]+-5/.test(given.model);
    if (!takesTemperature && 'temperature' in given) return complain(world, 'temperature is not supported');
    const made = world.reply(questionOf(given));
    const { text = '', cutOff, toolCall } = made;
    // A tool call outranks a cut-off answer.
    const stop_reason = toolCall ? 'tool_use' : cutOff ? 'max_tokens' : 'end_turn';
    const thinking = { type: 'thinking', thinking: 'Let me see.', signature: 'signed' };
    // The id follows the length of the conversation: three messages give `toolu_3`, so a later
    // call in a longer conversation gets another id.
    const toolUse = toolCall && { type: 'tool_use', id: `toolu_${given.messages.length}`, ...toolCall };
    const usage = { input_tokens: 1, output_tokens: 1 };
    const reply = { id: 'msg_1', type: 'message', role: 'assistant', model: given.model, usage };
    if (!given.stream) {
      return Response.json({
        ...reply,
        content: [thinking, ...(text ? [{ type: 'text', text }] : [])],
        stop_reason,
      });
    }
    // Thinking is block 0, so the answer is block 1. Tool input starts as an empty object and
    // arrives as JSON text in a delta. A reply that breaks off still closes its blocks but lacks
    // the stop reason and `message_stop`.
    return namedEvents([
      { type: 'message_start', message: { ...reply, content: [] } },
      { type: 'ping' },
      ...blockEvents(0, { type: 'thinking', thinking: '' }, [
        { type: 'thinking_delta', thinking: thinking.thinking },
        { type: 'signature_delta', signature: thinking.signature },
      ]),
      ...(toolUse
        ? blockEvents(1, { ...toolUse, input: {} }, [
            { type: 'input_json_delta', partial_json: JSON.stringify(toolUse.input) },
          ])
        : blockEvents(
            1,
            { type: 'text', text: '' },
            tokensOf(text).map((token) => ({ type: 'text_delta', text: token })),
          )),
      ...unlessItDies(made, [
        { type: 'message_delta', delta: { stop_reason }, usage },
        { type: 'message_stop' },
      ]),
    ]);
  }),
};
