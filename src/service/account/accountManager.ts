import { isDeepStrictEqual } from 'node:util';
import { type ConsentOrg, consentOrgFrom, summarizeTeam } from '../../shared/account/teamSummary.ts';
import { singleFlight } from '../../shared/async/singleFlight.ts';
import type { AccountState, TeamSummary } from '../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { isRecord } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { orvaneCloudChatUrl } from '../../shared/reasoning/orvaneCloud.ts';
import type { Push } from '../core/hub/hub.ts';
import type { SecretStore } from '../core/secrets/secretCrypto.ts';
import type { OrvaneCloudHooks } from '../providers/resolveRequest.ts';
import { AccountFiles, type SignedInAccount } from './accountFiles.ts';
import type { CloudConfig } from './cloudConfig.ts';
import {
  type ApiRequest,
  askCloud,
  badResponse,
  CloudApiError,
  errorCode,
  statusOf,
} from './cloudRequest.ts';

const HOUR = 3_600_000;
const REFRESH_INTERVAL_MS = 12 * HOUR;
const FOCUS_REFRESH_AFTER_MS = 24 * HOUR;
const FOCUS_RETRY_AFTER_MS = 5 * 60_000;
const SIGN_OUT_TIMEOUT_MS = 5000;

export interface AccountManagerNeeds {
  userData: string;
  config: CloudConfig;
  secrets: SecretStore;
  push: Push;
  logger: Logger;
  fetch?: typeof fetch;
  now?: () => number;
}

/** All that ends with a sign-in. Whatever answers late for one that is over finds it replaced, and changes nothing. */
interface Session {
  account: SignedInAccount;
  refreshing?: Promise<void> | undefined;
  lastAttemptAt?: number;
  lastError?: string | null;
  /** The user went to the account's pages, and may have changed the team there. */
  awaitsWebReturn?: boolean;
}

/** The one holder of this device's account. The device token leaves it only towards the cloud that issued it. */
export class AccountManager {
  readonly config: CloudConfig;
  readonly #needs: AccountManagerNeeds;
  readonly #files: AccountFiles;
  readonly #now: () => number;
  readonly #listeners = new Set<() => void>();
  #session: Session | null = null;
  /** Outlives a failed refresh and a 401, so that a team's demand for consent cannot be shaken off. */
  #lastConsentOrg: ConsentOrg | null = null;
  #loaded: Promise<void> | undefined;
  #interval: NodeJS.Timeout | undefined;

  constructor(needs: AccountManagerNeeds) {
    this.config = needs.config;
    this.#needs = needs;
    this.#files = new AccountFiles(needs);
    this.#now = needs.now ?? Date.now;
    needs.secrets.onOpened(() => void this.#keychainOpened());
  }

  /** Loads what is stored, once. Whoever depends on that waits for it here. A keychain that refused is asked again. */
  async init(): Promise<void> {
    this.#loaded ??= this.#load();
    await this.#loaded;
    if (this.#files.awaitsKeychain && (await this.#needs.secrets.isAvailable())) await this.#keychainOpened();
  }

  stop(): Promise<void> {
    clearInterval(this.#interval);
    return this.#files.idle();
  }

  isConfigured(): boolean {
    return this.config.apiBaseUrl !== null && this.config.authBaseUrl !== null;
  }

  /** `name`: as his teammates know him. */
  getAccount(): { userId: string; deviceId: string; name: string | null } | null {
    const account = this.#session?.account;
    if (!account) return null;
    const { userId, deviceId, name, email } = account;
    return { userId, deviceId, name: name?.trim() || email };
  }

  getOrg(): TeamSummary | null {
    return this.#session?.account.org ?? null;
  }

  getState(): AccountState {
    const account = this.#session?.account;
    return {
      available: this.isConfigured(),
      apiBaseUrl: this.config.apiBaseUrl,
      authBaseUrl: this.config.authBaseUrl,
      signedIn: account !== undefined,
      user: account ? { id: account.userId, email: account.email, name: account.name } : null,
      org: this.getOrg(),
      lastConsentOrg: this.#lastConsentOrg,
      lastRefreshAt: account?.lastRefreshAt ?? null,
      lastRefreshError: this.#session?.lastError ?? null,
    };
  }

  /** Answers how to stop listening. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** A 401 signs this device out before the request fails. */
  async apiRequest(...[method, path, body, options]: Parameters<ApiRequest>): Promise<unknown> {
    const url = this.#urlOf(path);
    const session = this.#session;
    if (!session) throw new CloudApiError(401, 'unauthorized');
    try {
      return await askCloud(
        { method, url, body, ...options, token: session.account.deviceToken },
        this.#fetch,
      );
    } catch (error) {
      if (statusOf(error) === 401) this.handleUnauthorized(session.account.deviceToken);
      throw error;
    }
  }

  async postWithoutToken(path: string, body: unknown): Promise<unknown> {
    return askCloud({ method: 'POST', url: this.#urlOf(path), body }, this.#fetch);
  }

  /** Windows and listeners hear of it at the refresh that follows. */
  async takeAccount(issued: Omit<SignedInAccount, 'apiOrigin' | 'org' | 'lastRefreshAt'>): Promise<void> {
    const account = { apiOrigin: new URL(this.#urlOf('')).origin, ...issued, org: null, lastRefreshAt: null };
    await this.#files.saveAccount(account);
    this.#session = { account };
  }

  /** Tells the cloud if it can, and forgets the account and its team in any case. */
  async signOut(): Promise<void> {
    await this.init();
    if (this.#session) {
      const limit = { timeoutMs: SIGN_OUT_TIMEOUT_MS };
      await this.apiRequest('DELETE', '/v1/devices/current', undefined, limit).catch((error) =>
        this.#needs.logger.info(
          'Signing out without reaching Orvane Cloud',
          { code: errorCode(error) },
          'account',
        ),
      );
    }
    this.#session = null;
    this.#lastConsentOrg = null;
    await Promise.all([this.#files.removeAccount(), this.#files.saveConsent(null)]);
    this.#notify();
  }

  /** A late answer to an earlier token says nothing about the present one. */
  handleUnauthorized(token: string): void {
    if (this.#session?.account.deviceToken !== token) return;
    this.#needs.logger.info('Orvane Cloud signed this device out', undefined, 'account');
    this.#session = null;
    void this.#files.removeAccount();
    this.#notify();
  }

  /** Reads the team anew. The reason only goes into the log. */
  async refresh(reason = 'manual'): Promise<AccountState> {
    const session = this.#session;
    if (session) {
      session.refreshing ??= this.#refresh(session, reason).finally(() => {
        session.refreshing = undefined;
        this.#notify();
      });
      await session.refreshing;
    }
    return this.getState();
  }

  expectWebReturn(): void {
    if (this.#session) this.#session.awaitsWebReturn = true;
  }

  onFocus(): void {
    const session = this.#session;
    if (!session || session.refreshing) return;
    if (session.awaitsWebReturn) {
      session.awaitsWebReturn = false;
      void this.refresh('web-return');
      return;
    }
    const isDue = this.#ageOf(session.account.lastRefreshAt) > FOCUS_REFRESH_AFTER_MS;
    if (isDue && this.#ageOf(session.lastAttemptAt) >= FOCUS_RETRY_AFTER_MS) void this.refresh('focus');
  }

  proxyHooks(): OrvaneCloudHooks {
    return {
      chatUrl: () => orvaneCloudChatUrl(this.config.apiBaseUrl),
      deviceToken: () => this.init().then(() => this.#session?.account.deviceToken ?? null),
      onUnauthorized: (token) => this.handleUnauthorized(token),
    };
  }

  get #fetch(): typeof fetch {
    return this.#needs.fetch ?? fetch;
  }

  #urlOf(path: string): string {
    if (this.config.apiBaseUrl === null) throw new CloudApiError(0, 'not_configured');
    return this.config.apiBaseUrl + path;
  }

  #ageOf(time: number | null | undefined): number {
    return this.#now() - (time ?? Number.NEGATIVE_INFINITY);
  }

  async #load(): Promise<void> {
    this.#lastConsentOrg = await this.#files.loadConsent();
    this.#interval = setInterval(() => void this.refresh('interval'), REFRESH_INTERVAL_MS).unref();
    await this.#loadAccount();
    this.#notify();
  }

  async #loadAccount(): Promise<void> {
    const origin = this.isConfigured() ? new URL(this.#urlOf('')).origin : null;
    const account = await this.#files.loadAccount(origin);
    this.#session = account && { account };
    if (account && this.#ageOf(account.lastRefreshAt) > REFRESH_INTERVAL_MS) void this.refresh('launch');
  }

  /** Brings back the sign-in that could not be read, unless there is a newer one, which can be stored now. */
  readonly #keychainOpened = singleFlight(async () => {
    if (this.#session) return this.#files.saveAccount(this.#session.account);
    if (!this.#files.awaitsKeychain) return;
    await this.#loadAccount();
    this.#notify();
  });

  async #refresh(session: Session, reason: string): Promise<void> {
    session.lastAttemptAt = this.#now();
    try {
      const answer = await this.apiRequest('GET', '/v1/team');
      if (session !== this.#session) return;
      // A hotel's login page answers 200 too. It must not read as "on no team".
      if (!isRecord(answer)) throw badResponse();
      const org = summarizeTeam(answer.team);
      session.account = { ...session.account, org, lastRefreshAt: this.#now() };
      session.lastError = null;
      await Promise.all([this.#rememberConsent(org), this.#files.saveAccount(session.account)]);
    } catch (error) {
      if (session !== this.#session) return;
      session.lastError = errorCode(error);
      this.#needs.logger.warn('Account refresh failed', { reason, code: session.lastError }, 'account');
    }
  }

  async #rememberConsent(org: TeamSummary | null): Promise<void> {
    const consent = consentOrgFrom(org);
    if (isDeepStrictEqual(consent, this.#lastConsentOrg)) return;
    this.#lastConsentOrg = consent;
    await this.#files.saveConsent(consent);
  }

  #notify(): void {
    const tellWindows = () => this.#needs.push.broadcastToWindows('onAccountChanged', this.getState());
    for (const listener of [tellWindows, ...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        this.#needs.logger.warn('Account listener failed', { error: messageOf(error) }, 'account');
      }
    }
  }
}
