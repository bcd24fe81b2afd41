/*
 * Runs a local HTTP proxy that plays all the providers at once. A CONNECT is accepted for whatever
 * host is asked, and its socket is handed to an HTTPS server that never listens itself. Requests
 * from there and plain ones to the proxy take the same path: they are read whole, recorded, then
 * answered by a script or by the first matching route. WebSocket upgrades have their own check and
 * become sessions. Routes and tests share one `world`, which decides what is heard and replied and
 * gathers complaints.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Duplex, Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { WebSocketServer } from 'ws';
import { HOSTS, isAuthorized, LOOPBACK, wrongKey } from './accounts.ts';
import { batchSpeechRoutes } from './batchSpeech.ts';
import { chatRoutes, usualReply } from './chat.ts';
import {
  isAt,
  type Route,
  refusal,
  type SeenRequest,
  type Session,
  type SocketRoute,
  type World,
} from './routes.ts';
import { streamingSpeechRoutes } from './streamingSpeech.ts';

/** "cut" drops the connection without an answer. So does a body that fails, after what it has given. */
type Scripted = (request: SeenRequest) => Response | 'cut' | Promise<Response | 'cut'>;

export type ProviderServer = Awaited<ReturnType<typeof startProviderServer>>;

/**
 * Needs the `openssl` program. Each host must be among the alternative names, or clients would
 * reject the certificate under that name. The file's path is returned too, because Node takes
 * extra authorities as a file.
 */
async function makeCertificate(folder: string) {
  const [keyFile, certificateFile] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  const names = HOSTS.map((host) => `DNS:${host}`).join(',');
  // Splitting on spaces suits only the fixed arguments; the paths are passed apart, since a
  // folder's name may contain a space.
  await promisify(execFile)('openssl', [
    ...'req -x509 -nodes -days 2 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -subj /CN=providers'.split(
      ' ',
    ),
    ...['-addext', `subjectAltName=${names}`, '-keyout', keyFile, '-out', certificateFile],
  ]);
  return { certificateFile, key: await readFile(keyFile), cert: await readFile(certificateFile) };
}

/**
 * The request line holds just a path, so the address is rebuilt from the `Host` header, and the
 * scheme from whether the socket is a TLS one. Left as it is, a path with two slashes would be
 * parsed as a host name.
 */
const seen = (request: IncomingMessage, body: Buffer): SeenRequest => ({
  method: request.method ?? 'GET',
  url: new URL(
    // Gemini's own client begins its path with two slashes
    request.url?.replace(/^\/+/, '/') ?? '/',
    `${'encrypted' in request.socket ? 'https' : 'http'}://${request.headers.host}`,
  ),
  headers: new Headers(request.headers as Record<string, string>),
  body,
});

async function write(answer: Response | 'cut', response: ServerResponse): Promise<void> {
  if (answer === 'cut') return void response.destroy();
  // Headers are flushed at once, so that a client sees the status even while the body is still to
  // come.
  response.writeHead(answer.status, [...answer.headers].flat()).flushHeaders();
  const body = answer.body
    ? Readable.fromWeb(answer.body as Parameters<typeof Readable.fromWeb>[0])
    : Readable.from([]);
  // If the body fails midway, `pipeline` destroys the response, and the client sees the connection
  // drop after what it has received. The error is swallowed, as is that of a client that leaves
  // early.
  await pipeline(body, response).catch(() => undefined);
}

/** The rest of the answer to a handshake that fails. */
function refusalOf(route: SocketRoute | undefined, request: SeenRequest): string | undefined {
  // The texts lack `HTTP/1.1`, which `onUpgrade` puts in front. An unknown address comes before a
  // wrong key, and that before a fault in the request.
  if (!route) return '404 Not Found\r\n\r\n';
  if (!(route.admits ?? isAuthorized)(request)) return '401 Unauthorized\r\n\r\n';
  const fault = route.faultOf?.(request);
  return fault && `400 Bad Request\r\n\r\n${fault}`;
}

/**
 * Every cloud provider, behind one proxy on loopback that ends TLS with a certificate of its own. A program started
 * with `env` reaches them under their real names. Plain requests to `localUrl` stand for a server of the user's own.
 */
export async function startProviderServer(moreRoutes: readonly Route[] = []) {
  const folder = await mkdtemp(join(tmpdir(), 'orvane-providers-'));
  const { certificateFile, ...identity } = await makeCertificate(folder);
  // The first match wins, so a caller's own routes can stand in for the built-in ones.
  const routes = [...moreRoutes, ...batchSpeechRoutes, ...chatRoutes];
  const world: World = { heard: 'Hello from the cloud.', models: [], reply: usualReply, complaints: [] };
  const requests: SeenRequest[] = [];
  const sessions: Session[] = [];
  const scripts: Array<{ address: RegExp; answer: Scripted }> = [];
  const socketScripts: Array<SocketRoute['serve']> = [];

  function answer(request: SeenRequest): ReturnType<Scripted> {
    // Scripts are tried before routes and keys. The oldest that matches is removed and used once;
    // the others keep waiting.
    const scripted = scripts.findIndex(({ address }) => address.test(request.url.href));
    const script = scripted < 0 ? undefined : scripts.splice(scripted, 1)[0];
    if (script) return script.answer(request);
    const route = routes.find((known) => known.method === request.method && isAt(known, request.url));
    // Applies to unknown addresses too: without a valid key they get the key's refusal, not 404.
    if (!route?.open && !isAuthorized(request)) return wrongKey(request);
    return (
      route?.answer(request, world) ?? refusal(404, `Nothing at ${request.method} ${request.url.pathname}`)
    );
  }

  async function onRequest(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const request = seen(incoming, await buffer(incoming));
      // Recorded once the body is complete and before any answer, so refused and cut requests are
      // in the list as well.
      requests.push(request);
      await write(await answer(request), response);
    } catch (failure) {
      // A script or reply that throws reaches the client as a 400 with the error's text.
      await write(refusal(400, String(failure)), response);
    }
  }

  const sockets = new WebSocketServer({ noServer: true });
  function onUpgrade(incoming: IncomingMessage, connection: Duplex, head: Buffer): void {
    const request = seen(incoming, head);
    const route = streamingSpeechRoutes.find((known) => isAt(known, request.url));
    const refusal = refusalOf(route, request);
    // A missing route already has its 404 text; naming it here assures the compiler that `route`
    // exists below.
    if (!route || refusal) return void connection.end(`HTTP/1.1 ${refusal}`);
    sockets.handleUpgrade(incoming, connection, head, (socket) => {
      const send = (message: object) => socket.send(JSON.stringify(message));
      const session = { url: request.url, headers: request.headers, socket, audio: [], messages: [], send };
      // A socket error without a listener would be thrown and end the process.
      socket.on('error', () => undefined);
      sessions.push(session);
      // Scripted sockets are used in the order they were added, whatever the address. The session
      // is listed before it is served, so a test can find it from the start.
      (socketScripts.shift() ?? route.serve)(session, world);
    });
  }

  // Only this server handles upgrades, so sockets must come through the TLS tunnel.
  const secure = createSecureServer(identity, onRequest).on('upgrade', onUpgrade);
  // Open connections are tracked because tunnels and idle clients would otherwise outlive `stop`.
  const connections = new Set<Socket>();
  const proxy = createServer(onRequest)
    .on('connection', (connection) => {
      connections.add(
        connection.on('error', () => undefined).on('close', () => connections.delete(connection)),
      );
    })
    .on('connect', (_request, connection) => {
      // The client starts its TLS handshake only after this line, so it must be written before the
      // socket is handed over. The requested host is ignored; the `Host` header inside the tunnel
      // selects the route.
      connection.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      secure.emit('connection', connection);
    });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(proxy.listen(0, LOOPBACK), 'listening');
  const localUrl = `http://${LOOPBACK}:${(proxy.address() as AddressInfo).port}`;

  // Node reads the extra certificates when a process starts, so `env` must be given to the program
  // at its launch. `no_proxy` lets it reach loopback addresses directly.
  return {
    env: { https_proxy: localUrl, no_proxy: LOOPBACK, NODE_EXTRA_CA_CERTS: certificateFile },
    localUrl,
    world,
    requests,
    sessions,
    /** The next request whose address matches gets this answer, whatever its key. */
    answerNext: (address: RegExp, scripted: Scripted) => void scripts.push({ address, answer: scripted }),
    /** The next socket is served by this in place of its provider. */
    serveNext: (serve: SocketRoute['serve']) => void socketScripts.push(serve),
    /** Forgets what was seen and what was still scripted. */
    reset() {
      // Sockets are ended first, while the list still holds them.
      for (const { socket } of sessions) socket.terminate();
      // Setting the length to zero empties the same arrays that callers and routes hold; new
      // arrays would leave them with the old ones. The `heard`, `models` and `reply` of the world
      // stay as a test has set them.
      for (const list of [requests, sessions, scripts, socketScripts, world.complaints]) list.length = 0;
    },
    async stop() {
      // Destroys what is still open, since `close` alone only stops new connections and waits for
      // the others.
      for (const connection of connections) connection.destroy();
      proxy.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}
