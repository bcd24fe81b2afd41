import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { deferred } from '../../../../shared/async/deferred.ts';
import { translate } from '../../i18nMain.ts';
import { type Page, sendPage } from './resultPage.ts';

const OAUTH_TIMEOUT_MS = 120_000;

const invalidPage = (title = translate('browserPage.invalidTitle')): Page => ({
  title,
  message: translate('browserPage.invalid'),
  failed: true,
});

/** Plain texts; they are escaped where they are shown. */
export interface ResultPageTexts {
  successTitle?: string;
  success: string;
  failureTitle?: string;
  failure(code: string): string;
}

export interface LoopbackFlow<Result> {
  buildAuthUrl(redirectUri: string, state: string, codeChallenge: string): string;
  /** Called at most once, with a code whose state matched. */
  handleCallback(code: string, redirectUri: string, codeVerifier: string): Promise<Result>;
  openExternalUrl(url: string): Promise<unknown>;
  resultPage: ResultPageTexts;
  /** Without one, every path is the callback. */
  callbackPath?: string;
  /** Both do nothing once the browser has answered. */
  onStart?(controls: { cancel(): void; reopen(): void }): void;
  timeoutMs?: number;
}

/** `redirectCode` is what the browser's page names as the reason. */
export class OAuthFlowError extends Error {
  readonly redirectCode: string;

  constructor(redirectCode: string, message: string) {
    super(message);
    this.redirectCode = redirectCode;
  }
}

/** Signs in through the user's own browser, which is sent back to a server that lives for this one answer. */
export async function runOAuthLoopbackFlow<Result>(flow: LoopbackFlow<Result>): Promise<Result> {
  const { callbackPath = '', timeoutMs = OAUTH_TIMEOUT_MS } = flow;
  const { success, successTitle = translate('browserPage.successTitle') } = flow.resultPage;
  const { failure, failureTitle = translate('browserPage.failureTitle') } = flow.resultPage;
  const verifier = randomBytes(32).toString('base64url');
  const state = randomBytes(32).toString('hex');
  const outcome = deferred<Result>();
  let isClaimed = false;
  const fail = (error: Error) => {
    isClaimed = true;
    outcome.reject(error);
  };

  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  server.on('error', fail);
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const redirectUri = origin + callbackPath;

  async function finish(query: URLSearchParams): Promise<Result> {
    isClaimed = true;
    const refusal = query.get('error');
    if (refusal) throw new OAuthFlowError(refusal, `OAuth error: ${refusal}`);
    return flow.handleCallback(query.get('code') ?? '', redirectUri, verifier);
  }

  server.on('request', async ({ url = '/' }: IncomingMessage, response: ServerResponse) => {
    if (isClaimed || !URL.canParse(url, origin)) return sendPage(response, 400, invalidPage());
    const { pathname, searchParams: query } = new URL(url, origin);
    if (callbackPath && pathname !== callbackPath)
      return sendPage(response, 404, invalidPage(translate('browserPage.notFoundTitle')));
    const isOurs = query.get('state') === state;
    if (!isOurs || !(query.get('error') || query.get('code'))) {
      // Browsers also ask for an icon, and any web page can send an error or a code
      return sendPage(response, 400, invalidPage());
    }
    try {
      outcome.resolve(await finish(query));
      sendPage(response, 200, { title: successTitle, message: success });
    } catch (error) {
      const { redirectCode = 'server_error' } = Object(error) as Partial<OAuthFlowError>;
      sendPage(response, 200, { title: failureTitle, message: failure(redirectCode), failed: true });
      fail(error as Error);
    }
  });

  const timer = setTimeout(() => fail(new Error('OAuth flow timed out')), timeoutMs);
  try {
    const address = flow.buildAuthUrl(
      redirectUri,
      state,
      createHash('sha256').update(verifier).digest('base64url'),
    );
    const open = () => void (isClaimed || flow.openExternalUrl(address).catch(() => undefined));
    open();
    flow.onStart?.({
      reopen: open,
      cancel: () => void (isClaimed || fail(new Error('OAuth flow cancelled'))),
    });
    return await outcome.promise;
  } finally {
    clearTimeout(timer);
    server.close();
  }
}
