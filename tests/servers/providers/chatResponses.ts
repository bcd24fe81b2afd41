/*
 * Answers requests in the Responses format. The schema turns a plain string input into a list with
 * one user message, so all later code sees only lists. A request for a gone model ends at once;
 * otherwise storage is noted, a reasoner's temperature refused, and a `ModelQuestion` passed to
 * `world.reply`. The complete response object is built first, then sent whole or broken into named
 * events that end with it.
 */
import { z } from 'zod';
import {
  base64Of,
  complain,
  goneModel,
  isOpenAiReasoner,
  namedEvents,
  noteStorage,
  strictly,
  tokensOf,
  unlessItDies,
} from './chatFormat.ts';
import type { ModelQuestion, Route } from './routes.ts';

const part = z.looseObject({
  type: z.enum(['input_text', 'output_text', 'input_image']),
  text: z.string().optional(),
  image_url: z.string().optional(),
});
/**
 * One loose shape covers messages, calls and their outputs. The type is optional, because a
 * message may come with a role alone.
 */
const item = z.looseObject({
  type: z
    .enum(['message', 'function_call', 'function_call_output', 'web_search_call', 'item_reference'])
    .optional(),
  role: z.enum(['system', 'developer', 'user', 'assistant']).optional(),
  content: z.union([z.string(), z.array(part)]).optional(),
  output: z.string().optional(),
});
/**
 * Unknown top-level keys are refused, and so is a `max_output_tokens` below 16.
 */
const body = z.strictObject({
  model: z.string().min(1),
  input: z
    .union([z.string().min(1), z.array(item).min(1)])
    .transform((given) => (typeof given === 'string' ? [{ role: 'user' as const, content: given }] : given)),
  store: z.boolean().optional(),
  stream: z.boolean().optional(),
  max_output_tokens: z.int().min(16).optional(),
  temperature: z.number().min(0).max(2).optional(),
  tools: z.array(z.looseObject({ type: z.enum(['function', 'web_search']) })).optional(),
  tool_choice: z.literal('auto').optional(),
  include: z.array(z.string()).optional(),
});

function questionOf({ input }: z.infer<typeof body>): ModelQuestion {
  // Items without a role, such as calls and their outputs, never match and are left out.
  const said = (...roles: unknown[]) =>
    input
      .filter(({ role }) => roles.includes(role))
      .map(({ content = [] }): z.infer<typeof part>[] =>
        typeof content === 'string' ? [{ type: 'input_text', text: content }] : content,
      );
  // Goes by position: the last user message has its text first and its picture second.
  const [text, picture] = said('user').at(-1) ?? [];
  // With several system or developer messages the last one counts. Tool results are found by their
  // `output`, whatever the item's type.
  return {
    system: said('system', 'developer').at(-1)?.[0]?.text ?? '',
    user: text?.text ?? '',
    first: said('user')[0]?.[0]?.text ?? '',
    picture: base64Of(picture?.image_url),
    toolResults: input.flatMap(({ output }) => output ?? []),
  };
}

export const responsesRoute: Route = {
  method: 'POST',
  host: 'api.openai.com',
  path: '/v1/responses',
  answer: strictly(body, (given, { url }, world) => {
    const refusal = goneModel(world, url.hostname, given.model);
    if (refusal) return refusal;
    // Must come before the temperature check if both faults are to be noted: a reasoner asked with
    // a temperature and without `store: false` leaves two complaints.
    noteStorage(world, given.store);
    if (isOpenAiReasoner(given.model) && 'temperature' in given)
      return complain(world, 'Unsupported parameter: temperature');
    const reply = world.reply(questionOf(given));
    const { text = '', cutOff, toolCall } = reply;
    // A tool call takes the place of the message. Its `call_id` follows the input's length, so an
    // input of three items gives `call_3`.
    const output = toolCall
      ? {
          type: 'function_call',
          id: 'fc_1',
          call_id: `call_${given.input.length}`,
          name: toolCall.name,
          arguments: JSON.stringify(toolCall.input),
        }
      : {
          type: 'message',
          id: 'msg_1',
          role: 'assistant',
          content: [{ type: 'output_text', text, annotations: [] }],
        };
    // An empty reasoning item precedes the answer, so a client cannot take the first output for
    // the text. A cut-off shows in the status and in its details.
    const response = {
      id: 'resp_1',
      object: 'response',
      created_at: 1,
      model: given.model,
      status: cutOff ? 'incomplete' : 'completed',
      incomplete_details: cutOff ? { reason: 'max_output_tokens' } : null,
      output: [{ type: 'reasoning', id: 'rs_1', summary: [] }, output],
      usage: { input_tokens: 1, output_tokens: 1 },
    };
    if (!given.stream) return Response.json(response);
    // The first event shows the response in progress and still without output. The last is named
    // after the status, `response.completed` or `response.incomplete`, and carries the whole
    // object. A reply that breaks off ends after its text deltas.
    return namedEvents([
      { type: 'response.created', response: { ...response, status: 'in_progress', output: [] } },
      { type: 'response.output_item.added', output_index: 0, item: output },
      ...tokensOf(text).map((delta) => ({
        type: 'response.output_text.delta',
        item_id: output.id,
        output_index: 0,
        delta,
      })),
      ...unlessItDies(reply, [
        { type: 'response.output_item.done', output_index: 0, item: { ...output, status: 'completed' } },
        { type: `response.${response.status}`, response },
      ]),
    ]);
  }),
};
