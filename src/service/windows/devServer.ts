// In development the page comes from the build's own server, which rebuilds it at each change.

import { delay } from '../../shared/async/delay.ts';
import type { Environment } from '../../shared/brand.ts';
import type { PageRequest, PageResponse } from '../../shell/index.ts';

const DEFAULT_PORT = 5183;
const ANSWER_WITHIN_MS = 2000;

export function devServerPort(environment: Environment = process.env): number {
  const port = Number(environment.ORVANE_DEV_SERVER_PORT || environment.VITE_PORT);
  return Number.isInteger(port) && port >= 1 && port <= 65535 ? port : DEFAULT_PORT;
}

/** For the browser, whose pages otherwise reach no network: they hear of a change over a socket. */
export const REACH_THE_DEV_SERVER = [
  '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE localhost',
  '--disable-features=LocalNetworkAccessChecks',
];

const devServerUrl = (): string => `http://localhost:${devServerPort()}/`;

/** False when it has not answered after that many attempts. */
export async function waitForDevServer(
  url = devServerUrl(),
  maxAttempts = 30,
  pauseMs = 1000,
): Promise<boolean> {
  for (let attempt = 0; attempt < maxAttempts; attempt++) {
    try {
      const signal = AbortSignal.timeout(ANSWER_WITHIN_MS);
      const { status } = await fetch(url, { redirect: 'manual', signal });
      if (status >= 200 && status < 400) return true;
    } catch {
      // Not up yet
    }
    await delay(pauseMs);
  }
  return false;
}

/** Answers the windows' requests with what that server says. While it is down they wait, so no page has to load again. */
export function devServerPages(server = devServerUrl()): (request: PageRequest) => Promise<PageResponse> {
  const up = waitForDevServer(server);
  return async ({ url, method, headers }) => {
    const accept = headers.accept ?? headers.Accept ?? '*/*';
    const ask = () => fetch(new URL(url.pathname + url.search, server), { method, headers: { accept } });
    await up;
    const answer = await ask().catch(() => waitForDevServer(server).then(ask));
    return {
      status: answer.status,
      headers: { 'content-type': answer.headers.get('content-type') ?? 'text/plain' },
      body: new Uint8Array(await answer.arrayBuffer()),
    };
  };
}
