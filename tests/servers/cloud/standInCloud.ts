/*
 * Answers the cloud's requests, whether they come over HTTP through `serve` or directly through
 * `fetch`. Both paths meet in `receive`, which records the request and hands it to a waiting
 * meddling if one fits. `#answer` then turns the route's result, or the error it threw, into a
 * response. `#route` tries the open routes first and asks for a device token before anything else.
 * All state sits in the one `StandInCloud` object, so tests can read and change it between
 * requests.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { ZodError } from 'zod';
import { chatCompletionsRoute } from '../providers/chatCompletions.ts';
import type { SeenRequest, World } from '../providers/routes.ts';
import { type Call, CloudState, Refusal, type Routes } from './cloudState.ts';
import { openRoutes, sessionRoutes } from './signInRoutes.ts';
import { syncRoutes } from './syncRoutes.ts';
import { teamRoutes } from './teamRoutes.ts';

/** May answer in the cloud's place, let it answer and then lose that by failing, or hold it up. */
export type Meddling = (answer: () => Promise<Response>) => Response | Promise<Response>;

const deviceRoutes = { ...sessionRoutes, ...syncRoutes, ...teamRoutes };

export const refusal = (status: number, code: string, headers: Record<string, string> = {}): Response =>
  Response.json({ error: { code, message: `The cloud says ${code}.` } }, { status, headers });

/**
 * The whole of method and path must fit, and the first fit wins. `DELETE /v1/team/members/:id`
 * asked with `a%20b` gives the id `a b`; a place without `:id` gives an empty one.
 */
function find<Given>(routes: Routes<Given>, asked: string) {
  for (const [place, answer] of Object.entries(routes)) {
    const match = new RegExp(`^${place.replace(':id', '([^/]+)')}$`).exec(asked);
    if (match) return { answer, id: decodeURIComponent(match[1] ?? '') };
  }
  return null;
}

/** The maker's cloud, in memory: its API and its sign-in site at one address. */
export class StandInCloud extends CloudState {
  /** Everything that it was ever told, unless this is set to null. */
  received: SeenRequest[] | null = [];
  /** What its language model does. */
  readonly world: World = {
    heard: '',
    models: [],
    complaints: [],
    reply: () => ({ text: 'Written by the stand-in.' }),
  };
  readonly #meddlings: Array<{ place: RegExp; meddle: Meddling }> = [];

  /** For the next request whose method, path and query fit, as in `POST /v1/sync/push`. */
  next(place: RegExp, meddle: Meddling): void {
    this.#meddlings.push({ place, meddle });
  }

  /** Reaches it without a network. */
  readonly fetch: typeof fetch = async (input, { method = 'GET', headers, body } = {}) =>
    this.receive({
      method,
      url: new URL(String(input)),
      headers: new Headers(headers),
      body: Buffer.from(String(body ?? '')),
    });

  async receive(request: SeenRequest): Promise<Response> {
    // Recorded before any meddling, so a request whose answer gets lost is still listed.
    this.received?.push(request);
    // Includes the query, which `#route` leaves out when it looks for a place.
    const asked = `${request.method} ${request.url.pathname}${request.url.search}`;
    const index = this.#meddlings.findIndex(({ place }) => place.test(asked));
    // The oldest meddling that fits is taken out and so serves one request; the others keep
    // waiting.
    const [meddling] = index < 0 ? [] : this.#meddlings.splice(index, 1);
    // The cloud's state changes only when the meddling calls the function it is given. If it
    // throws after that, the change stays and the caller gets no answer.
    return meddling ? meddling.meddle(() => this.#answer(request)) : this.#answer(request);
  }

  async #answer(request: SeenRequest): Promise<Response> {
    try {
      // A route may give a promise. Awaiting it inside the `try` lets a late refusal be caught
      // below as well.
      const answer = await this.#route(request);
      return answer instanceof Response ? answer : Response.json(answer);
    } catch (error) {
      if (error instanceof Refusal) return refusal(error.status, error.message);
      // These come from a body or query that breaks its schema and from text that is not JSON.
      // Other errors are passed on, and `serve` then drops the connection.
      if (error instanceof ZodError || error instanceof SyntaxError) return refusal(400, 'invalid_request');
      throw error;
    }
  }

  #route(request: SeenRequest): object {
    const { method, url, headers, body } = request;
    const asked = `${method} ${url.pathname}`;
    const text = body.toString();
    // The body is parsed only when a route asks for it, so requests without one do not fail.
    const call: Call = { cloud: this, url, id: '', text, json: () => JSON.parse(text) };
    const open = find(openRoutes, asked);
    if (open) return open.answer(call);
    // Without the header this looks up an empty token, which no device has, and the answer is 401.
    const device = this.devices.get(headers.get('authorization')?.replace(/^Bearer /, '') ?? '');
    if (!device) throw new Refusal(401, 'unauthorized');
    if (asked === 'POST /v1/ai/chat/completions') return chatCompletionsRoute.answer(request, this.world);
    const route = find(deviceRoutes, asked);
    if (!route) throw new Refusal(404, 'no_such_path');
    return route.answer({ ...call, id: route.id, device, user: device.user });
  }
}

async function serve(
  cloud: StandInCloud,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<void> {
  try {
    // The local port makes `url.origin` this server's real address, on which the links of web
    // sessions are built.
    const answer = await cloud.receive({
      method: incoming.method ?? 'GET',
      url: new URL(incoming.url ?? '/', `http://127.0.0.1:${incoming.socket.localPort}`),
      headers: new Headers(incoming.headers as Record<string, string>),
      body: await buffer(incoming),
    });
    // The answer is collected in full first, so a streamed one arrives in one go.
    outgoing
      .writeHead(answer.status, Object.fromEntries(answer.headers))
      .end(Buffer.from(await answer.arrayBuffer()));
  } catch {
    // Meddling has lost the answer.
    outgoing.destroy();
  }
}

/** `env` points an application at it. */
export async function startStandInCloud(port = 0) {
  const cloud = new StandInCloud();
  const server = createServer((incoming, outgoing) => void serve(cloud, incoming, outgoing));
  await once(server.listen(port, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Adds to the same object and does not copy it, so `fetch` and the HTTP server share one state.
  return Object.assign(cloud, {
    url,
    env: { ORVANE_API_URL: url, ORVANE_AUTH_URL: url },
    async stop() {
      // Connections that are still open would otherwise hold up the `close` event.
      server.closeAllConnections();
      await once(server.close(), 'close');
    },
  });
}
