/*
 * Runs an HTTPS server with its own certificate on the loopback address, and beside it a proxy
 * that leads every CONNECT to that server, whatever host was asked for. A program started with
 * `env` uses the proxy and accepts the certificate, so its requests to the public address end
 * here. Tests put listeners into `paths` and read what arrived from `requests`. `stop` has to be
 * called at the end, as it also removes the folder with the key.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer as createProxy, type RequestListener, type Server } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Public by its range, and set aside for examples. */
const PUBLIC_ADDRESS = '203.0.113.7';
export const AUDIO_HOST_NAME = 'audio.example';

export type AudioHost = Awaited<ReturnType<typeof startAudioHost>>;

export const serveAudio =
  (sound: Uint8Array): RequestListener =>
  (_request, response) =>
    response.writeHead(200, { 'Content-Type': 'audio/mpeg', 'Content-Length': sound.length }).end(sound);

export const redirectTo =
  (location: string): RequestListener =>
  (_request, response) =>
    response.writeHead(302, { Location: location }).end();

/** Sends a tenth of what it announces, and then nothing. */
export const stallHalfWay: RequestListener = ({ method }, response) => {
  // A HEAD request ends properly and learns the size of 1000; any other gets 100 bytes on a
  // response that stays open.
  response.writeHead(200, { 'Content-Type': 'audio/mpeg', 'Content-Length': 1000 });
  if (method === 'HEAD') response.end();
  else response.write(Buffer.alloc(100));
};

/**
 * Port 0 lets the system choose a free port, which is known only after `listening`.
 */
async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return (server.address() as AddressInfo).port;
}

/** A public HTTPS host. A program started with `env` reaches it at `url` through a proxy; it also listens on `port`. */
export async function startAudioHost() {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-audio-host-'));
  const [keyFile, certificateFile] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  const make =
    'req -x509 -nodes -days 2 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -subj /CN=audio'.split(' ');
  // Clients compare the host they asked for with these names, so both the address and the name
  // have to be in the certificate.
  const names = `subjectAltName=IP:${PUBLIC_ADDRESS},DNS:${AUDIO_HOST_NAME}`;
  execFileSync('openssl', [...make, '-addext', names, '-keyout', keyFile, '-out', certificateFile], {
    stdio: 'ignore',
  });
  const certificate = readFileSync(certificateFile);

  const paths = new Map<string, RequestListener>();
  const requests: string[] = [];
  const sockets = new Set<Socket>();
  const host = createServer({ key: readFileSync(keyFile), cert: certificate }, (request, response) => {
    requests.push(`${request.method} ${request.url}`);
    // The query is cut off for the lookup alone: `/a.mp3?x=1` is served by `/a.mp3` but recorded
    // in full.
    const serve = paths.get(request.url?.split('?')[0] ?? '');
    if (serve) serve(request, response);
    else response.writeHead(404).end();
  });
  const proxy = createProxy().on('connect', (_request, socket) => {
    // The client starts TLS once it has read this reply. From then on the socket belongs to the
    // HTTPS server, which takes it like a connection of its own.
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    host.emit('connection', socket);
  });
  // A tunnelled socket is announced by both servers; the set keeps it once.
  for (const server of [host, proxy]) server.on('connection', (socket: Socket) => sockets.add(socket));
  const [port, proxyPort] = await Promise.all([listen(host), listen(proxy)]);

  return {
    url: `https://${PUBLIC_ADDRESS}`,
    env: {
      https_proxy: `http://127.0.0.1:${proxyPort}`,
      no_proxy: '127.0.0.1',
      NODE_EXTRA_CA_CERTS: certificateFile,
    },
    port,
    certificate,
    paths,
    requests,
    // `close` only refuses new connections. Stalled responses and tunnels would stay open, so
    // their sockets are destroyed one by one.
    stop(): void {
      for (const server of [host, proxy]) server.close();
      for (const socket of sockets) socket.destroy();
      rmSync(folder, { recursive: true });
    },
  };
}
