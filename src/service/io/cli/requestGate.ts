/*
 * Turns one HTTP request into one reply. A request must come from this machine and name no origin,
 * then show the token, then match a route; only after that is its body read and its handler
 * called. A Refusal thrown on the way carries the wire code that decides the status, while other
 * failures are logged and answered as internal errors. Replies with a cursor are streamed in
 * pieces, the others are sent whole.
 */
import { createHmac, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import {
  BRIDGE_HOST,
  type CliBridgeReply,
  PROOF_PATH,
  STATUS_OF_CODE,
} from '../../../shared/cli/cliProtocol.ts';
import { cliRoutes } from '../../../shared/cli/cliRoutes.ts';
import type { Logger } from '../../../shared/logger.ts';
import { type Fields, fieldsOf, parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { turnTaker } from '../../core/inTurns.ts';
import { invalid, item, notFound, Refusal, type RouteHandlers } from './routeRequest.ts';

const MAX_REQUEST_BODY_BYTES = 1 << 20;
const LOOPBACK_ADDRESSES = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];

/**
 * The group for the id takes no slash: a route '/x/:id' matches '/x/7' and yields '7', but does
 * not match '/x/7/y'.
 */
const MATCHERS = cliRoutes.map(([command, route]) => ({
  ...route,
  command,
  pattern: new RegExp(`^${route.path.replace(':id', '([^/]*)')}$`),
}));

export interface Gate {
  token: string;
  handlers: RouteHandlers;
  logger: Logger;
}

/** Only a browser names an origin, and no web page is a caller. */
function refusePages({ socket, headers }: IncomingMessage): void {
  if (!LOOPBACK_ADDRESSES.includes(socket.remoteAddress ?? '') || headers.origin !== undefined) {
    throw new Refusal('forbidden', 'Forbidden');
  }
}

function admit({ headers }: IncomingMessage, token: string): void {
  const [given, wanted] = [Buffer.from(headers.authorization ?? ''), Buffer.from(`Bearer ${token}`)];
  // timingSafeEqual throws on buffers of unequal length, so the lengths are compared first.
  if (given.length !== wanted.length || !timingSafeEqual(given, wanted))
    throw new Refusal('unauthorized', 'Unauthorized');
}

/** What comes beyond the limit is read and dropped: a caller that is cut off while it sends never sees the reason. */
async function readJsonBody(request: IncomingMessage): Promise<Fields> {
  const pieces: Buffer[] = [];
  let size = 0;
  try {
    for await (const piece of request) {
      // The size keeps growing after pieces are no longer kept, because the test after the loop
      // needs the true total. A body of exactly the limit still passes.
      size += piece.length;
      if (size <= MAX_REQUEST_BODY_BYTES) pieces.push(piece);
    }
  } catch (failure) {
    throw invalid(messageOf(failure));
  }
  if (size > MAX_REQUEST_BODY_BYTES) throw invalid('Request body too large');
  // A request without a body counts as one with an empty object, so the handler decides which
  // fields it misses.
  const body = size === 0 ? {} : parseJson(Buffer.concat(pieces).toString());
  if (body === undefined) throw invalid('Invalid JSON payload');
  return fieldsOf(body);
}

async function answer(
  request: IncomingMessage,
  signal: AbortSignal,
  { token, handlers }: Gate,
): Promise<[number, CliBridgeReply | undefined]> {
  refusePages(request);
  const { pathname, searchParams: query } = new URL(`http://${BRIDGE_HOST}${request.url}`);
  // Answered before the token is asked for. A caller that knows the token can send a question and
  // compare the HMAC, and so learns that this side knows the token too without having sent it.
  if (pathname === PROOF_PATH)
    return [
      200,
      item(
        createHmac('sha256', token)
          .update(query.get('question') ?? '')
          .digest('hex'),
      ),
    ];
  admit(request, token);
  const route = MATCHERS.find(({ method, pattern }) => method === request.method && pattern.test(pathname));
  if (!route) throw notFound('Not found');
  const id = route.pattern.exec(pathname)?.[1] ?? '';
  const body = route.method === 'GET' || route.method === 'DELETE' ? {} : await readJsonBody(request);
  return [route.status ?? 200, await handlers[route.command]({ id, query, body, signal })];
}

function answerFailure(failure: unknown, logger: Logger): [number, CliBridgeReply] {
  const code = failure instanceof Refusal ? failure.code : 'internal_error';
  const message = messageOf(failure) || 'Internal server error';
  // A refusal is for the caller to mend and stays out of the log.
  if (code === 'internal_error') logger.error('CLI bridge route error', message);
  return [STATUS_OF_CODE[code], { error: { code, message } }];
}

const PIECE_CHARS = 1 << 16;

/** All notes of some years are hundreds of megabytes. */
async function* inPieces(entries: Iterable<unknown>, rest: object): AsyncGenerator<string> {
  const endStep = turnTaker();
  let piece = '{"data":[';
  let isFirst = true;
  for (const entry of entries) {
    piece += (isFirst ? '' : ',') + JSON.stringify(entry);
    isFirst = false;
    // An entry is never split, so a piece may exceed the limit by the length of its last entry.
    if (piece.length > PIECE_CHARS) {
      yield piece;
      piece = '';
    }
    await endStep();
  }
  // Cutting the opening brace off the remaining fields joins them to the object begun above:
  // '{"has_more":false}' becomes '],"has_more":false}'. This needs at least one field, and
  // next_cursor is there whenever a reply is streamed.
  yield `${piece}],${JSON.stringify(rest).slice(1)}`;
}

/** The caller is tested first, then the route, then the body. Never fails. */
export async function handleRequest(
  request: IncomingMessage,
  response: ServerResponse,
  gate: Gate,
): Promise<void> {
  const send = async ([status, reply]: [number, CliBridgeReply | undefined]) => {
    if (!reply) return void response.writeHead(status).end();
    response.setHeader('Content-Type', 'application/json; charset=utf-8');
    if ('next_cursor' in reply) {
      const { data, ...rest } = reply;
      // The total length is not known yet, so the status is only set here and the headers leave
      // with the first piece.
      response.statusCode = status;
      return pipeline(inPieces(data, rest), response);
    }
    const body = Buffer.from(JSON.stringify(reply));
    response.writeHead(status, { 'Content-Length': body.length }).end(body);
  };
  const hangUp = new AbortController();
  response.on('close', () => hangUp.abort());
  // Failures of sending land here as well as those of answering. Once the connection has closed
  // nobody can read a reply, so the failure is dropped.
  await answer(request, hangUp.signal, gate)
    .then(send)
    .catch((failure) => (hangUp.signal.aborted ? undefined : send(answerFailure(failure, gate.logger))));
}
