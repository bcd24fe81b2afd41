import type { z } from 'zod';
import { jsonOf, type Route, refusal, type SeenRequest, trickle, type World } from './routes.ts';

/** Notes the fault as well: a client that quietly asks again without a parameter has still sent a wrong one. */
export function complain(world: World, fault: string): Response {
  world.complaints.push(fault);
  return refusal(400, fault);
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

/** A few characters each, so that tags and words are cut apart. */
export const tokensOf = (text = ''): string[] => text.match(/.{1,4}/gsu) ?? [];

export const namedEvents = (events: ReadonlyArray<{ type: string } & Record<string, unknown>>): Response =>
  trickle(events.map((event) => `event: ${event.type}\r\ndata: ${JSON.stringify(event)}\r\n\r\n`).join(''));

export const base64Of = (dataUrl?: string): string | undefined =>
  dataUrl?.match(/^data:image\/\w+;base64,(.+)$/)?.[1];

/** They refuse a temperature, and the older name of the limit on their length. */
export const isOpenAiReasoner = (model: string): boolean => /^gpt-[56]/.test(model);
