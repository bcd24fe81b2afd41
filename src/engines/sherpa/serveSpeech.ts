import type { IncomingMessage } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { messageOf } from '../../shared/messageOf.ts';
import { parseServerOptions, type ServerOptions } from './recogniserOptions.ts';

/** A message may begin anywhere in its memory, and floats must not. */
export const toSamples = (bytes: Uint8Array): Float32Array =>
  new Float32Array(new Uint8Array(bytes).buffer, 0, Math.floor(bytes.length / 4));

/** Ends one client's connection, and leaves the server to the others. */
export function failClient(client: WebSocket, failure: unknown): void {
  console.error(messageOf(failure));
  client.close(1011);
}

function exitWith(failure: unknown): never {
  console.error(messageOf(failure));
  process.exit(255);
}

/** Loads the model that the command line names, then listens on the loopback address and says so. */
export function serveSpeech(
  load: (options: ServerOptions) => (client: WebSocket, request: IncomingMessage) => void,
): void {
  try {
    const options = parseServerOptions(process.argv.slice(2));
    const hear = load(options);
    // Only a web page says where it comes from, and none has any business here.
    const verifyClient = ({ req }: { req: IncomingMessage }) => req.headers.origin === undefined;
    const path = process.env.SHERPA_REQUEST_PATH;
    new WebSocketServer({ host: '127.0.0.1', port: options.port, path, verifyClient })
      .on('connection', (client, request) => {
        client.on('error', (failure) => failClient(client, failure));
        hear(client, request);
      })
      .on('listening', () => console.error(`Listening on: ${options.port}`))
      .on('error', exitWith);
  } catch (failure) {
    exitWith(failure);
  }
}
