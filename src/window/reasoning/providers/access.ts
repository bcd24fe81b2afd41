// Where a request may go, and what stands for its key.
import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import { ensureV1Suffix } from '../../../shared/config/apiEndpoints.ts';
import { cloudProviders } from '../../../shared/config/modelRegistry/cloudProviders.ts';
import { SECRET_SLOT_BY_BASE, type SecretSlot } from '../../../shared/config/secretSlots.ts';
import { hostMatchesDomain, isSecureHttpEndpoint } from '../../../shared/config/urlUtils.ts';
import type { ByokProvider } from '../../../shared/reasoning/chatRouting.ts';
import { requireOrvaneCloud } from '../../../shared/reasoning/orvaneCloud.ts';
import { resolveSavedKey } from '../../speech/resolveSavedKey.ts';
import type { ProviderContext } from './adapter.ts';

export interface ProviderAccess {
  baseUrl: string;
  /** A placeholder; empty for a server that takes no key. */
  apiKey: string;
}

/** These have adapters of their own, and a custom endpoint's key is none of theirs. */
const NO_CUSTOM_ENDPOINTS = [
  'api.groq.com',
  'api.anthropic.com',
  'generativelanguage.googleapis.com',
  'tinfoil.sh',
];

const savedKeyOf = (slot: SecretSlot, { getSettings, bridge }: ProviderContext): Promise<string> =>
  resolveSavedKey(getSettings()[SECRET_SLOT_BY_BASE[slot].storeKey], slot, bridge);

function faultOfCustomBase(base: string): string | null {
  if (!base) return 'Custom endpoint is not configured';
  if (NO_CUSTOM_ENDPOINTS.some((host) => base.includes(host)))
    return 'Custom URL is a known non-OpenAI provider';
  return isSecureHttpEndpoint(base) ? null : 'HTTPS is required; HTTP is allowed only on the local network';
}

async function customAccess(config: ReasoningConfig, context: ProviderContext): Promise<ProviderAccess> {
  const entered = config.baseUrl?.trim() ?? '';
  const baseUrl = ensureV1Suffix(entered);
  const reason = faultOfCustomBase(baseUrl);
  if (reason) {
    context.log('OPENAI_BASE_REJECTED', { reason, attempted: entered });
    const message = context.translate('reasoning.custom.endpointInvalid');
    throw Object.assign(new Error(message), { code: 'CUSTOM_ENDPOINT_INVALID' });
  }
  // The clean-up's key goes only to the address that it was saved for.
  const isCleanupEndpoint = entered === context.getSettings().cleanupCloudBaseUrl.trim();
  const apiKey =
    config.customApiKey?.trim() || (isCleanupEndpoint ? await savedKeyOf('cleanup-custom', context) : '');
  return { baseUrl, apiKey };
}

export async function resolveByokAccess(
  provider: ByokProvider,
  config: ReasoningConfig,
  context: ProviderContext,
): Promise<ProviderAccess> {
  if (provider === 'custom') return customAccess(config, context);
  const listed = cloudProviders.find(({ id }) => id === provider);
  if (!listed) throw new Error(`Unsupported reasoning provider: ${provider}`);
  const { name, baseUrl } = listed;
  const apiKey = await savedKeyOf(provider, context);
  if (!apiKey) {
    throw Object.assign(new Error(`${name} API key not configured`), {
      code: 'API_KEY_MISSING',
      provider: name,
    });
  }
  if (provider === 'tinfoil') context.refreshTinfoilModels();
  return { baseUrl, apiKey };
}

/** A request that names no server of its own goes to the clean-up's, and only then takes the clean-up's key. */
export function resolveLanAccess(config: ReasoningConfig, context: ProviderContext): ProviderAccess {
  const { cleanupRemoteUrl, cleanupCustomApiKey } = context.getSettings();
  const baseUrl = ensureV1Suffix((config.lanUrl || cleanupRemoteUrl).trim());
  if (!isSecureHttpEndpoint(baseUrl)) throw new Error(context.translate('reasoning.custom.httpsRequired'));
  return {
    baseUrl,
    apiKey: config.customApiKey?.trim() || (config.lanUrl ? '' : cleanupCustomApiKey.trim()),
  };
}

/** The service adds the device's token on the way. */
export async function resolveOrvaneAccess(context: ProviderContext): Promise<ProviderAccess> {
  const baseUrl = requireOrvaneCloud(await context.getAccountState());
  context.registerProxiedOrigin(new URL(baseUrl).origin);
  return { baseUrl, apiKey: '' };
}

/** That gateway refuses requests without a session. */
export const openCodeSessionHeaders = (address: string): Record<string, string> =>
  hostMatchesDomain(address, 'opencode.ai') ? { 'x-opencode-session': crypto.randomUUID() } : {};

export const headersOf = ({ baseUrl, apiKey }: ProviderAccess): Record<string, string> => ({
  ...openCodeSessionHeaders(baseUrl),
  ...(apiKey && { authorization: `Bearer ${apiKey}` }),
});
