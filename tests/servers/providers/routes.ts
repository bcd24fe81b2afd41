import type { WebSocket } from 'ws';

export interface SeenRequest {
  method: string;
  url: URL;
  headers: Headers;
  body: Buffer;
}

/** One socket that a client opened. */
export interface Session {
  url: URL;
  headers: Headers;
  socket: WebSocket;
  /** The frames of sound, as they were taken. */
  audio: Buffer[];
  /** Everything else that the client said. */
  messages: unknown[];
  send(message: object): void;
}

/** A request to a language model, whatever its format. */
export interface ModelQuestion {
  system: string;
  /** The user's last message. */
  user: string;
  /** The first one: a chat begins with the notes that may help. */
  first: string;
  /** Base64. */
  picture?: string;
  /** What the tools that it called have answered, as JSON text. */
  toolResults: string[];
}

export interface ModelReply {
  text?: string;
  /** The limit on its length ended it. */
  cutOff?: boolean;
  /** The model dies while it streams: the body ends without a word about why. */
  breaksOff?: boolean;
  toolCall?: { name: string; input: object };
  /** Gemini alone: it has searched the web first, and says so by a call of its own or by its sources only. */
  searched?: 'call' | 'sources';
}

/** What a test may change about the providers. */
export interface World {
  /** What every recording and every stream is heard to say. */
  heard: string;
  /** What every model list holds. */
  models: string[];
  /** What every language model makes of what it is asked. */
  reply(question: ModelQuestion): ModelReply;
  /** What a real provider would have refused or dropped without a word. A test expects none. */
  complaints: string[];
}

export interface Place {
  host: string | RegExp;
  path: string | RegExp;
}

export interface Route extends Place {
  method: 'GET' | 'POST' | 'DELETE';
  /** Answers without the host's key, or checks another credential itself. */
  open?: boolean;
  answer(request: SeenRequest, world: World): Response | Promise<Response>;
}

export interface SocketRoute extends Place {
  /** Whether the handshake succeeds. Without this, the host's key decides. */
  admits?(request: SeenRequest): boolean;
  /** What is wrong with the request itself. */
  faultOf?(request: SeenRequest): string | undefined;
  serve(session: Session, world: World): void;
}

const fits = (pattern: string | RegExp, text: string) =>
  typeof pattern === 'string' ? pattern === text : pattern.test(text);

export const isAt = ({ host, path }: Place, url: URL): boolean =>
  fits(host, url.hostname) && fits(path, url.pathname);

export const refusal = (status: number, message: string): Response =>
  Response.json({ error: { message } }, { status });

export const jsonOf = (request: SeenRequest) => JSON.parse(request.body.toString());

export const formOf = ({ body, headers }: SeenRequest): Promise<FormData> =>
  new Response(new Uint8Array(body), { headers }).formData();

/** Sends the text in pieces of a few bytes, so that characters and lines are cut apart. */
export function trickle(text: string, contentType = 'text/event-stream', pieceBytes = 37): Response {
  const bytes = Buffer.from(text);
  let sent = 0;
  const body = new ReadableStream({
    async pull(stream) {
      if (sent > 0) await new Promise(setImmediate);
      if (sent >= bytes.length) return stream.close();
      stream.enqueue(bytes.subarray(sent, sent + pieceBytes));
      sent += pieceBytes;
    },
  });
  return new Response(body, { headers: { 'content-type': contentType } });
}

export const eventStream = (events: ReadonlyArray<object | string>): Response =>
  trickle(
    events.map((event) => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`).join(''),
  );
