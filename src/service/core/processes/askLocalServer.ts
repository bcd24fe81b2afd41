import { request } from 'node:http';

export const SERVER_HOST = '127.0.0.1';
/**
 * Lets this side close each connection. Closed by the server, it would keep the server's port taken for a minute, and
 * a few restarts would use up the whole range.
 */
export const CLOSED_BY_CLIENT = { agent: false, headers: { Connection: 'keep-alive' } } as const;

const HEALTH_CHECK_TIMEOUT_MS = 2000;

export class SilentServerError extends Error {}

interface Question {
  /** Of a server that answers nobody else. */
  key?: string | undefined;
  /** Posted as JSON; without one the path is just asked for. */
  body?: unknown;
  /** How long the server may say nothing. */
  silenceMs: number;
  signal?: AbortSignal | undefined;
  /** Takes the text of a successful answer piece by piece, in place of the answer's `text`. */
  onText?: ((piece: string) => void) | undefined;
}

/** One request to a server of ours on the loopback address, past every proxy. */
export function askLocalServer(
  port: number,
  path: string,
  { key, body, silenceMs, signal, onText }: Question,
): Promise<{ status: number; text: string }> {
  return new Promise((resolve, reject) => {
    const json = body === undefined ? undefined : JSON.stringify(body);
    const asking = request({
      ...CLOSED_BY_CLIENT,
      host: SERVER_HOST,
      port,
      path,
      method: json ? 'POST' : 'GET',
      headers: {
        ...CLOSED_BY_CLIENT.headers,
        ...(key && { Authorization: `Bearer ${key}` }),
        ...(json && { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(json) }),
      },
      timeout: silenceMs,
      signal,
    });
    asking.on('timeout', () => asking.destroy(new SilentServerError('timeout')));
    asking.on('error', reject);
    asking.on('response', (response) => {
      const { statusCode: status = 0 } = response;
      let text = '';
      response.setEncoding('utf8').on('data', (piece: string) => {
        if (onText && status === 200) onText(piece);
        else text += piece;
      });
      response.on('error', reject).on('end', () => resolve({ status, text }));
    });
    asking.end(json);
  });
}

/** The status with which a server answers a path, or null when it does not within two seconds. */
export const probeLocalServer = (port: number, path: string): Promise<number | null> =>
  askLocalServer(port, path, { silenceMs: HEALTH_CHECK_TIMEOUT_MS }).then(
    ({ status }) => status,
    () => null,
  );
