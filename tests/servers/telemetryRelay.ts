// Stands in for the relay that crash reports (`/s`) and usage statistics (`/p`) go through, and keeps what arrives.
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { gunzipSync } from 'node:zlib';
import { delay } from '../../src/shared/async/delay.ts';

type Fields = Record<string, unknown>;

export interface TelemetryRelay {
  /** What a build for this relay has in its environment. */
  readonly env: Readonly<Record<string, string>>;
  /** Every body as it came, for words that must not be in any. */
  readonly bodies: string[];
  readonly crashReports: Fields[];
  readonly usageEvents: Fields[];
  /** `hang` never answers. */
  answers: 'well' | 'with a failure' | 'hang';
  /** Settles once so many bodies have come. */
  received(count: number): Promise<void>;
  stop(): Promise<void>;
}

async function bodyOf(request: IncomingMessage): Promise<string> {
  const body = await buffer(request);
  return (request.headers['content-encoding'] === 'gzip' ? gunzipSync(body) : body).toString();
}

/** An envelope is one line about itself, and then two for each item: its kind and its content. */
function reportsIn(envelope: string): Fields[] {
  const [, ...lines] = envelope.split('\n').filter(Boolean);
  return lines
    .filter((_, index) => index % 2 === 1)
    .map((content, index) => ({ ...JSON.parse(content), item: JSON.parse(lines[index * 2] ?? '{}').type }));
}

export async function startTelemetryRelay(): Promise<TelemetryRelay> {
  const server = createServer(async (request, response) => {
    const body = await bodyOf(request);
    if (request.url?.startsWith('/s')) relay.crashReports.push(...reportsIn(body));
    else if (request.url === '/p/batch/') relay.usageEvents.push(...JSON.parse(body).batch);
    relay.bodies.push(body);
    if (relay.answers !== 'hang') response.writeHead(relay.answers === 'well' ? 200 : 400).end('{}');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const relay: TelemetryRelay = {
    env: {
      ORVANE_TELEMETRY_HOST: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      ORVANE_CRASH_REPORT_DSN: 'https://0123456789abcdef0123456789abcdef@crash.example.org/42',
      ORVANE_ANALYTICS_KEY: 'phc_0123456789abcdef0123',
    },
    bodies: [],
    crashReports: [],
    usageEvents: [],
    answers: 'well',
    async received(count) {
      while (relay.bodies.length < count) await delay(10);
    },
    async stop() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
  return relay;
}
