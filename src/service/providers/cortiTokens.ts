import { createHash } from 'node:crypto';
import { codedError } from '../../shared/codedError.ts';
import { detailsOfStatus } from '../../shared/speech/failedStatus.ts';
import { cortiTarget } from '../../shared/speech/transcriptionRoute.ts';
import type { ProviderFetch } from '../core/network/proxyFetch.ts';
import type { CortiCredentials, ProviderKeys } from './providerKeys.ts';

interface CortiTarget {
  environment: string;
  tenant: string;
}
type WantedTarget = { environment?: string | undefined; tenant?: string | undefined };

const CORTI_ENVIRONMENTS = ['eu', 'us'];
const TOKEN_FETCH_TIMEOUT_MS = 12_000;
const TOKEN_REFRESH_MARGIN_MS = 30_000;
const USUAL_LIFETIME_SECONDS = 300;

/** Corti will not take these credentials, as opposed to not having been reached. */
export class CortiRefusal extends Error {}

/** Both go into addresses as they are. */
export function checkedCortiTarget(wanted: WantedTarget): CortiTarget {
  const target = cortiTarget(wanted.environment, wanted.tenant);
  if (!CORTI_ENVIRONMENTS.includes(target.environment)) {
    throw new CortiRefusal(`Invalid Corti environment: ${target.environment}`);
  }
  if (!/^[\w-]+$/.test(target.tenant)) throw new CortiRefusal('Invalid Corti tenant name');
  return target;
}

/** Turns Corti's client credentials into access tokens, and keeps each until shortly before it expires. */
export class CortiTokens {
  readonly #keys: Pick<ProviderKeys, 'cortiCredentials'>;
  readonly #fetch: ProviderFetch;
  readonly #cache = new Map<string, { token: string; validUntil: number }>();

  constructor(keys: Pick<ProviderKeys, 'cortiCredentials'>, fetch: ProviderFetch) {
    this.#keys = keys;
    this.#fetch = fetch;
  }

  async mintStored(wanted: WantedTarget): Promise<string> {
    const credentials = await this.#keys.cortiCredentials();
    if (!credentials)
      throw codedError('No Corti credentials configured. Add them in Settings.', { code: 'NO_API' });
    return this.mint(wanted, credentials);
  }

  async mint(wanted: WantedTarget, credentials: CortiCredentials): Promise<string> {
    const target = checkedCortiTarget(wanted);
    // With the secret in it, a test of edited credentials cannot pass on the old ones' token.
    const digest = createHash('sha256').update(credentials.clientSecret).digest('hex').slice(0, 16);
    const name = [target.environment, target.tenant, credentials.clientId, digest].join('/');
    const cached = this.#cache.get(name);
    if (cached && Date.now() < cached.validUntil) return cached.token;
    const { token, seconds } = await this.#request(target, credentials);
    this.#cache.set(name, { token, validUntil: Date.now() + seconds * 1000 - TOKEN_REFRESH_MARGIN_MS });
    return token;
  }

  async #request({ environment, tenant }: CortiTarget, { clientId, clientSecret }: CortiCredentials) {
    const url = `https://auth.${environment}.corti.app/realms/${tenant}/protocol/openid-connect/token`;
    const form = {
      grant_type: 'client_credentials',
      client_id: clientId,
      client_secret: clientSecret,
      scope: 'openid',
    };
    const response = await this.#fetch(url, {
      method: 'POST',
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams(form).toString(),
      secret: clientSecret,
      signal: AbortSignal.timeout(TOKEN_FETCH_TIMEOUT_MS),
    });
    if (!response.ok) {
      const message = `Corti authentication failed: ${response.status} ${await response.text()}`.trim();
      throw Object.assign(new CortiRefusal(message), detailsOfStatus(response.status));
    }
    const { access_token: token, expires_in: seconds } = Object(await response.json());
    if (!token) throw new CortiRefusal('Corti authentication failed: no access token in response');
    return { token: String(token), seconds: Number(seconds) || USUAL_LIFETIME_SECONDS };
  }
}
