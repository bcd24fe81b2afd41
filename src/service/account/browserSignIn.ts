import { hostname } from 'node:os';
import { singleFlight } from '../../shared/async/singleFlight.ts';
import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { AccountActionResult } from '../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { fieldsOf, textOf, textOrNull } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Translate } from '../../shared/translate.ts';
import { OAuthFlowError, runOAuthLoopbackFlow } from '../core/network/oauth/loopbackFlow.ts';
import type { AccountManager } from './accountManager.ts';
import { badResponse, errorCode } from './cloudRequest.ts';

const CLIENT_ID = 'orvane-desktop';
const WEB_SESSION_TARGETS: readonly unknown[] = ['/account', '/team'];

const resultPage = (t: Translate) => ({
  successTitle: t('signInPage.successTitle'),
  success: t('signInPage.success'),
  failureTitle: t('signInPage.failureTitle'),
  failure: (code: string) => t('signInPage.failure', { code }),
});

const FLOW_ENDINGS: Readonly<Record<string, string>> = {
  'OAuth flow timed out': 'sign_in_timeout',
  'OAuth flow cancelled': 'sign_in_cancelled',
};

export const refused = (code: string, message = code) => ({ success: false, code, message });

export interface BrowserSignInNeeds {
  account: AccountManager;
  version: string;
  platform: string;
  openExternalUrl(url: string): Promise<unknown>;
  translate: Translate;
  logger: Logger;
}

/** What the account does through the user's own browser. */
export class BrowserSignIn {
  readonly #needs: BrowserSignInNeeds;
  #controls: { cancel(): void; reopen(): void } | null = null;

  constructor(needs: BrowserSignInNeeds) {
    this.#needs = needs;
  }

  /** Settles when the browser has come back. Whoever asks again has lost the tab. */
  signIn(): Promise<AccountActionResult> {
    this.#controls?.reopen();
    return this.#attempt();
  }

  readonly #attempt = singleFlight(async (): Promise<AccountActionResult> => {
    const { account, logger } = this.#needs;
    if (!account.isConfigured()) return refused('not_configured');
    await account.init();
    if (account.getAccount()) return this.#done();
    try {
      await this.#runFlow();
    } catch (error) {
      const message = messageOf(error);
      const known =
        error instanceof OAuthFlowError ? /^[\w-]+/.exec(error.redirectCode)?.[0] : FLOW_ENDINGS[message];
      const code = known ?? 'unknown';
      logger.warn('Sign-in failed', { code, message }, 'account');
      return refused(code, message);
    } finally {
      this.#controls = null;
    }
    logger.info('Signed in to Orvane Cloud', undefined, 'account');
    return { success: true, state: await account.refresh('sign-in') };
  });

  cancelSignIn(): AccountActionResult {
    this.#controls?.cancel();
    return this.#done();
  }

  /** For a tab that the user closed. */
  reopenSignIn(): AccountActionResult {
    if (!this.#controls) return refused('no_sign_in');
    this.#controls.reopen();
    return this.#done();
  }

  async signOut(): Promise<AccountActionResult> {
    await this.#needs.account.signOut();
    return this.#done();
  }

  /** Opens a page of the sign-in site, signed in already where that can be had. */
  async openWebSession(next: unknown = '/account'): Promise<AccountActionResult> {
    const { account, openExternalUrl } = this.#needs;
    if (!WEB_SESSION_TARGETS.includes(next)) return refused('invalid_target');
    if (account.config.authBaseUrl === null) return refused('not_configured');
    const address = (await this.#oneTimeLink(next)) ?? account.config.authBaseUrl + next;
    try {
      await openExternalUrl(address);
    } catch (error) {
      return refused('open_failed', messageOf(error));
    }
    account.expectWebReturn();
    return { success: true };
  }

  #done(): AccountActionResult {
    return { success: true, state: this.#needs.account.getState() };
  }

  #runFlow(): Promise<void> {
    const { account, openExternalUrl } = this.#needs;
    return runOAuthLoopbackFlow({
      callbackPath: '/callback',
      resultPage: resultPage(this.#needs.translate),
      openExternalUrl,
      onStart: (controls) => {
        this.#controls = controls;
      },
      buildAuthUrl: (redirectUri, state, challenge) =>
        `${account.config.authBaseUrl}/authorize?${new URLSearchParams({
          response_type: 'code',
          client_id: CLIENT_ID,
          redirect_uri: redirectUri,
          state,
          code_challenge: challenge,
          code_challenge_method: 'S256',
        })}`,
      handleCallback: (code, redirectUri, verifier) =>
        this.#exchangeCode(code, redirectUri, verifier).catch((error) => {
          throw new OAuthFlowError(errorCode(error), messageOf(error) || 'Sign-in failed');
        }),
    });
  }

  async #exchangeCode(code: string, redirectUri: string, verifier: string): Promise<void> {
    const { account, platform, version } = this.#needs;
    const answer = await account.postWithoutToken('/v1/oauth/token', {
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      redirect_uri: redirectUri,
      device: { name: hostname().replace(/\.local$/i, '') || PRODUCT_NAME, platform, appVersion: version },
    });
    const { deviceToken, deviceId, user } = fieldsOf(answer);
    const { id, email, name } = fieldsOf(user);
    if (!textOf(deviceToken) || typeof deviceId !== 'string' || typeof id !== 'string') throw badResponse();
    await account.takeAccount({
      userId: id,
      deviceId,
      email: textOrNull(email),
      name: textOrNull(name),
      deviceToken: textOf(deviceToken),
    });
  }

  /** A link that leads anywhere but to the cloud itself is not opened. */
  async #oneTimeLink(next: unknown): Promise<string | null> {
    const { account, logger } = this.#needs;
    if (!account.getAccount()) return null;
    try {
      const url = textOf(fieldsOf(await account.apiRequest('POST', '/v1/web-session', { next })).url);
      const ownOrigins = Object.values(account.config).map((base) => base && new URL(base).origin);
      return URL.canParse(url) && ownOrigins.includes(new URL(url).origin) ? url : null;
    } catch (error) {
      logger.info('Opening the account page without a web session', { code: errorCode(error) }, 'account');
      return null;
    }
  }
}
