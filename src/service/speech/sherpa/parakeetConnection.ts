import { type ClientOptions, WebSocket } from 'ws';

/** Of all audio that the servers take: one channel of 32-bit values from -1 to 1. */
export const SAMPLE_RATE = 16_000;

/** Nobody else on this computer knows it, so only this application is heard. */
const REQUEST_PATH = `/${crypto.randomUUID()}`;

/** What a server is told when it starts. Command lines are for everybody to read. */
export const CONNECTION_ENVIRONMENT = { SHERPA_REQUEST_PATH: REQUEST_PATH };

/** A server lets a new connection in while it decodes, a frozen one never does. */
const HANDSHAKE_LIMIT_MS = 10_000;

/** Of the message with which the socket says that nobody has let it in. */
export const FROZEN = /handshake has timed out/;

/** The samples are never squeezed: that would take longer than sending them. */
export const connectTo = (port: number, options: ClientOptions = {}): WebSocket =>
  new WebSocket(`ws://127.0.0.1:${port}${REQUEST_PATH}`, {
    perMessageDeflate: false,
    handshakeTimeout: HANDSHAKE_LIMIT_MS,
    ...options,
  });
