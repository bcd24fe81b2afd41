import type { z } from 'zod';
import {
  jsonOf,
  type ModelReply,
  type Route,
  refusal,
  type SeenRequest,
  trickle,
  type World,
} from './routes.ts';

/** Notes the fault as well: a client that quietly asks again without a parameter has still sent a wrong one. */
export function complain(world: World, fault: string, status = 400): Response {
  world.complaints.push(fault);
  return refusal(status, fault);
}

/** Models that their providers have switched off, or will within weeks. */
const GONE =
  /^(gpt-5-(mini|nano)|gpt-4\.1(-mini|-nano)?|claude-(sonnet|opus)-4-5|groq\/compound(-mini)?|whisper-1|gpt-4o.*)$/;

/** The refusal of such a model. */
export const goneModel = (world: World, host: string, model: string): Response | undefined =>
  /openai\.com|anthropic|groq/.test(host) && GONE.test(model)
    ? complain(world, `The model ${model} does not exist`, 404)
    : undefined;

/** Without a word about it, some keep what they are sent. */
export function noteStorage({ complaints }: World, store: unknown): void {
  if (store !== false) complaints.push('The provider keeps the request');
}

/** Answers only a JSON body of exactly this shape. */
export const strictly =
  <Shape extends z.ZodType>(
    shape: Shape,
    answer: (body: z.infer<Shape>, request: SeenRequest, world: World) => Response,
  ): Route['answer'] =>
  (request, world) => {
    if (request.headers.get('content-type') !== 'application/json')
      return complain(world, 'The body is no JSON');
    const { data, error } = shape.safeParse(jsonOf(request));
    return error ? complain(world, error.message) : answer(data, request, world);
  };

/** Of a model that dies while it streams, the last events never come. */
export const unlessItDies = <Event>({ breaksOff }: ModelReply, lastWords: Event[]): Event[] =>
  breaksOff ? [] : lastWords;

/** A few characters each, so that tags and words are cut apart. */
export const tokensOf = (text = ''): string[] => text.match(/.{1,4}/gsu) ?? [];

export const namedEvents = (events: ReadonlyArray<{ type: string } & Record<string, unknown>>): Response =>
  trickle(events.map((event) => `event: ${event.type}\r\ndata: ${JSON.stringify(event)}\r\n\r\n`).join(''));

export const base64Of = (dataUrl?: string): string | undefined =>
  dataUrl?.match(/^data:image\/\w+;base64,(.+)$/)?.[1];

/** They refuse a temperature, and the older name of the limit on their length. */
export const isOpenAiReasoner = (model: string): boolean => /^gpt-[56]/.test(model);
