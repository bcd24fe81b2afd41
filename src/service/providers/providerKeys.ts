import { PROVIDER_ORIGINS } from '../../shared/config/providerOrigins.ts';
import {
  isSavedKeyPlaceholder,
  parseSavedKeyPlaceholder,
  SECRET_SLOTS,
  type SecretSlot,
} from '../../shared/config/secretSlots.ts';
import { ensureHttpsScheme } from '../../shared/config/urlUtils.ts';
import type { EnvironmentManager } from '../core/environment/environmentManager.ts';
import type { CustomKeyBindings } from './customKeyBindings.ts';
import { checkedTarget, ProviderProxyError } from './providerProxyError.ts';

export type KeyEnvironment = Pick<EnvironmentManager, 'init' | 'getKey' | 'saveKey'>;

export interface CortiCredentials {
  clientId: string;
  clientSecret: string;
}

/** What a template of the settings file holds in a key's place. */
const TEMPLATE_SAMPLE = /^your_(openai|groq|xai|mistral)_api_key_here$/;

/** Copied from a page or a message, a key may bring along characters that nobody sees and that no request can carry. */
export const visibleKey = (key: string): string => key.replace(/\p{C}/gu, '').trim();

const rowOf = (slot: unknown) => SECRET_SLOTS.find(({ base }) => base === slot);

/** The stored keys, and who may have which. All of it waits until they are open, as one opened later would win. */
export class ProviderKeys {
  readonly #environment: KeyEnvironment;
  readonly #bindings: CustomKeyBindings;

  constructor(environment: KeyEnvironment, bindings: CustomKeyBindings) {
    this.#environment = environment;
    this.#bindings = bindings;
  }

  /** Empty when there is none. A custom endpoint's key is asked for with `customKeyFor`. */
  async read(slot: SecretSlot): Promise<string> {
    await this.#environment.init();
    const row = rowOf(slot);
    const key = row ? visibleKey(this.#environment.getKey(row.env)) : '';
    return TEMPLATE_SAMPLE.test(key) ? '' : key;
  }

  /** Entering a custom key again, even the same one, is how the user moves it to another server. */
  async save(slot: SecretSlot, key: unknown, address?: string): Promise<void> {
    const row = rowOf(slot);
    if (!row || isSavedKeyPlaceholder(key)) return;
    await this.#environment.init();
    if (row.custom) this.#bindings.set(slot, address);
    this.#environment.saveKey(row.env, typeof key === 'string' ? key : '');
  }

  async status(): Promise<Record<SecretSlot, boolean>> {
    const held = SECRET_SLOTS.map(async ({ base }) => [base, (await this.read(base)) !== '']);
    return Object.fromEntries(await Promise.all(held));
  }

  /** For each custom key that was entered for a server. */
  hosts(): Partial<Record<SecretSlot, string>> {
    return this.#bindings.hosts();
  }

  /** Null unless both halves are stored. */
  async cortiCredentials(): Promise<CortiCredentials | null> {
    const clientSecret = await this.read('corti-client-secret');
    const clientId = visibleKey(this.#environment.getKey('CORTI_CLIENT_ID'));
    return clientId && clientSecret ? { clientId, clientSecret } : null;
  }

  /** Empty when none is stored, and null when the key belongs to another server: this one is asked without it. */
  async customKeyFor(slot: SecretSlot, url: string): Promise<string | null> {
    if (!rowOf(slot)?.custom)
      throw new ProviderProxyError('INVALID_SLOT', `${slot} is not a custom endpoint key`);
    const key = await this.read(slot);
    return key === '' || this.#bindings.admits(slot, checkedTarget(url).href) ? key : null;
  }

  /** The key that a form means. A provider's stored key is never tried against an address that the user typed. */
  async resolveConfigKey(form: { apiKey?: string; provider: string; baseUrl?: string }): Promise<string> {
    const { apiKey, baseUrl = '' } = form;
    if (typeof apiKey !== 'string') return '';
    if (!isSavedKeyPlaceholder(apiKey)) return visibleKey(apiKey);
    const row = rowOf(parseSavedKeyPlaceholder(apiKey));
    const provider = form.provider.toLowerCase();
    if (row?.custom)
      return (provider === 'custom' && (await this.customKeyFor(row.base, ensureHttpsScheme(baseUrl)))) || '';
    return row?.base === provider ? this.read(row.base) : '';
  }

  /** The copy stays tied to the same server. Answers whether there was a key. */
  async copySecret(from: unknown, to: unknown): Promise<boolean> {
    const [source, target] = [rowOf(from), rowOf(to)];
    if (!source || !target || source === target)
      throw new ProviderProxyError('INVALID_SLOT', 'Unknown secret slot');
    if (!source.custom)
      throw new ProviderProxyError('COPY_NOT_ALLOWED', 'Only custom endpoint keys can be copied');
    const key = await this.read(source.base);
    const bound = this.#bindings.get(source.base);
    const servesTarget = [...PROVIDER_ORIGINS].some(
      ([origin, { slot }]) => slot === target.base && (bound ?? origin) === origin,
    );
    if (!target.custom && !servesTarget) {
      throw new ProviderProxyError('COPY_NOT_ALLOWED', 'Key belongs to a different server');
    }
    if (target.custom) this.#bindings.set(target.base, bound);
    this.#environment.saveKey(target.env, key);
    return key !== '';
  }
}
